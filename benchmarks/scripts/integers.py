def main():
    longest = 0
    best = 0
    for start in range(1, 600000):
        n = start
        steps = 0
        while n != 1:
            if n % 2 == 0:
                n = n // 2
            else:
                n = n * 3 + 1
            steps += 1
        if steps > longest:
            longest = steps
            best = start
    print(best, longest)

main()
