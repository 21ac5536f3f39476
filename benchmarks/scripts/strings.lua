local words = { "alpha", "beta", "gamma", "delta", "epsilon" }
local text = ""
local pieces = {}
for i = 0, 599999 do
	pieces[#pieces + 1] = words[i % 5 + 1] .. tostring(i) .. " "
end
text = table.concat(pieces)
local vowels = 0
for i = 1, #text do
	local letter = text:sub(i, i)
	if letter == "a" or letter == "e" or letter == "i" or letter == "o" then
		vowels = vowels + 1
	end
end
local parts = {}
for part in text:gmatch("([^ ]*) ?") do
	parts[#parts + 1] = part
end
local counts = {}
for _, part in ipairs(parts) do
	local start = part:sub(1, 3)
	counts[start] = (counts[start] or 0) + 1
end
local upper = 0
for _, part in ipairs(parts) do
	if part:upper():sub(1, 1) == "G" then
		upper = upper + 1
	end
end
print(#text .. " " .. vowels .. " " .. counts["alp"] .. " " .. upper)
