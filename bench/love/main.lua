-- For the `latency` benchmark: a minimal program that responds to a key.
function love.draw()
    if love.keyboard.isDown("return") then love.graphics.rectangle("fill", 0, 0, 100, 100) end
end
