def sieve(limit):
    marks = []
    for i in range(limit + 1):
        marks.append(True)
    count = 0
    for i in range(2, limit + 1):
        if marks[i]:
            count += 1
            for multiple in range(i * i, limit + 1, i):
                marks[multiple] = False
    return count

def sort(values):
    for i in range(1, len(values)):
        value = values[i]
        j = i - 1
        while j >= 0 and values[j] > value:
            values[j + 1] = values[j]
            j -= 1
        values[j + 1] = value

def main():
    primes = sieve(3000000)
    values = []
    value = 1
    for i in range(3000):
        value = value * 16807 % 2147483647
        values.append(value)
    sort(values)
    counts = {}
    for i in range(3000000):
        value = value * 16807 % 2147483647
        key = value % 1000
        if key in counts:
            counts[key] += 1
        else:
            counts[key] = 1
    print(primes, values[0], len(counts), counts[7])

main()
