local function sieve(limit)
	local marks = {}
	for i = 0, limit do
		marks[#marks + 1] = true
	end
	local count = 0
	for i = 2, limit do
		if marks[i + 1] then
			count = count + 1
			for multiple = i * i, limit, i do
				marks[multiple + 1] = false
			end
		end
	end
	return count
end

local function sort(values)
	for i = 2, #values do
		local value = values[i]
		local j = i - 1
		while j >= 1 and values[j] > value do
			values[j + 1] = values[j]
			j = j - 1
		end
		values[j + 1] = value
	end
end

local primes = sieve(3000000)
local values = {}
local value = 1
for i = 1, 3000 do
	value = value * 16807 % 2147483647
	values[#values + 1] = value
end
sort(values)
local counts = {}
local size = 0
for i = 1, 3000000 do
	value = value * 16807 % 2147483647
	local key = value % 1000
	if counts[key] ~= nil then
		counts[key] = counts[key] + 1
	else
		counts[key] = 1
		size = size + 1
	end
end
print(primes .. " " .. values[1] .. " " .. size .. " " .. counts[7])
