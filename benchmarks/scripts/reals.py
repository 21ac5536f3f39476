def main():
    inside = 0
    for row in range(1000):
        y0 = row / 500.0 - 1.0
        for column in range(1000):
            x0 = column / 333.0 - 2.0
            x = 0.0
            y = 0.0
            turns = 0
            while turns < 200:
                xx = x * x
                yy = y * y
                if xx + yy > 4.0:
                    break
                y = x * y * 2.0 + y0
                x = xx - yy + x0
                turns += 1
            if turns == 200:
                inside += 1
    print(inside)

main()
