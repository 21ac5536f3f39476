local Mover = {}
Mover.__index = Mover
function Mover.new(speed)
	return setmetatable({ x = 0.0, speed = speed }, Mover)
end
function Mover:move(delta)
	self.x = self.x + self.speed * delta
end
function Mover:update(delta)
	self:move(delta)
end

local Bouncer = setmetatable({}, { __index = Mover })
Bouncer.__index = Bouncer
function Bouncer.new(speed)
	local self = setmetatable(Mover.new(speed), Bouncer)
	self.bounces = 0
	return self
end
function Bouncer:update(delta)
	Mover.update(self, delta)
	if self.x > 10.0 or self.x < 0.0 then
		self.speed = -self.speed
		self.bounces = self.bounces + 1
	end
end

local Branch = {}
Branch.__index = Branch
function Branch.new()
	return setmetatable({}, Branch)
end
function Branch:count()
	if self.left == nil then
		return 1
	end
	return self.left:count() + self.right:count() + 1
end

local function grow(depth)
	local branch = Branch.new()
	if depth > 0 then
		branch.left = grow(depth - 1)
		branch.right = grow(depth - 1)
	end
	return branch
end

local movers = {}
for i = 0, 99 do
	movers[i + 1] = i % 2 == 0 and Bouncer.new(1.0 + i) or Mover.new(1.0 + i)
end
for step = 1, 30000 do
	for _, mover in ipairs(movers) do
		mover:update(0.01)
	end
end
local bounces = 0
for i = 0, 99, 2 do
	bounces = bounces + movers[i + 1].bounces
end
local branches = 0
for i = 1, 30 do
	branches = branches + grow(14):count()
end
print(bounces .. " " .. branches)
