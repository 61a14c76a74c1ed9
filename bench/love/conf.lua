function love.conf(settings)
    settings.modules.audio = false -- not every machine has a sound card
end
