extends Node

const LIMIT = 3
var rounds = 1
