class Mover:
    def __init__(self, speed):
        self.x = 0.0
        self.speed = speed

    def move(self, delta):
        self.x += self.speed * delta

    def update(self, delta):
        self.move(delta)

class Bouncer(Mover):
    def __init__(self, speed):
        super().__init__(speed)
        self.bounces = 0

    def update(self, delta):
        super().update(delta)
        if self.x > 10.0 or self.x < 0.0:
            self.speed = -self.speed
            self.bounces += 1

class Branch:
    def __init__(self):
        self.left = None
        self.right = None

    def count(self):
        if self.left is None:
            return 1
        return self.left.count() + self.right.count() + 1

def grow(depth):
    branch = Branch()
    if depth > 0:
        branch.left = grow(depth - 1)
        branch.right = grow(depth - 1)
    return branch

def main():
    movers = [Bouncer(1.0 + i) if i % 2 == 0 else Mover(1.0 + i) for i in range(100)]
    for step in range(30000):
        for mover in movers:
            mover.update(0.01)
    bounces = sum(movers[i].bounces for i in range(0, 100, 2))
    branches = 0
    for i in range(30):
        branches += grow(14).count()
    print(bounces, branches)

main()
