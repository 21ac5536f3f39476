local longest = 0
local best = 0
for start = 1, 599999 do
	local n = start
	local steps = 0
	while n ~= 1 do
		if n % 2 == 0 then
			n = n // 2
		else
			n = n * 3 + 1
		end
		steps = steps + 1
	end
	if steps > longest then
		longest = steps
		best = start
	end
end
print(best .. " " .. longest)
