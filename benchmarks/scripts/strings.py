def main():
    words = ["alpha", "beta", "gamma", "delta", "epsilon"]
    text = ""
    for i in range(600000):
        text += words[i % 5] + str(i) + " "
    vowels = 0
    for letter in text:
        if letter == "a" or letter == "e" or letter == "i" or letter == "o":
            vowels += 1
    parts = text.split(" ")
    counts = {}
    for part in parts:
        start = part[0:3]
        counts[start] = counts[start] + 1 if start in counts else 1
    upper = 0
    for part in parts:
        if part.upper().startswith("G"):
            upper += 1
    print(len(text), vowels, counts["alp"], upper)

main()
