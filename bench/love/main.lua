-- For `keys`: the least program that answers a key.
function love.draw()
    if love.keyboard.isDown("return") then love.graphics.rectangle("fill", 0, 0, 100, 100) end
end
