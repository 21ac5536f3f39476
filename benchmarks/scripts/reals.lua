local inside = 0
for row = 0, 999 do
	local y0 = row / 500.0 - 1.0
	for column = 0, 999 do
		local x0 = column / 333.0 - 2.0
		local x = 0.0
		local y = 0.0
		local turns = 0
		while turns < 200 do
			local xx = x * x
			local yy = y * y
			if xx + yy > 4.0 then
				break
			end
			y = x * y * 2.0 + y0
			x = xx - yy + x0
			turns = turns + 1
		end
		if turns == 200 then
			inside = inside + 1
		end
	end
end
print(inside)
