/*
 * Checks that the typed and the ordered parser agree with each other and with the writer on
 * numbers, member order and malformed input. Integers come back as bigints and reals as numbers,
 * so the expected values differ in type as well as in amount.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { JsonObject, parseOrderedJson, parseTypedJson, stringifyJson } from "./json.ts";

test("integers and reals stay apart and exact", () => {
  // The id is 2 ** 53 + 1, which a number would round to 9007199254740992. The big one is 2 ** 63,
  // one above the signed 64-bit range, so it becomes a number.
  const text = '{"id":9007199254740993,"a":[3,3.0,-0.5,1e3],"big":9223372036854775808,"s":"3"}';
  const expected = { id: 9007199254740993n, a: [3n, 3, -0.5, 1000], big: 2 ** 63, s: "3" };
  assert.deepEqual(parseTypedJson(text), expected);
  assert.equal(stringifyJson(parseTypedJson('{"id":9007199254740993}')), '{"id":9007199254740993}');
});

test("a number is read alike wherever it stands", () => {
  const numbers: [text: string, value: unknown][] = [
    ["3", 3n],
    ["-0", 0n],
    ["3.0", 3],
    ["3.00", 3],
    ["1E+2", 100],
    ["2.5", 2.5],
    ["1234567890123456", 1234567890123456n],
    ["-9007199254740993", -9007199254740993n],
  ];
  for (const [text, value] of numbers) {
    assert.deepEqual(parseTypedJson(text), value);
    assert.deepEqual(parseTypedJson(`[ 1, {"a" : [${text} ] , "b":"x"}, null ]`), [1n, { a: [value], b: "x" }, null]);
  }
});

test("members keep the order of the file and repeated names are reported", () => {
  const repeated: string[] = [];
  // The escaped last name also spells "192". Setting it again in the map replaces the value but
  // keeps the first position, hence 192 before 48.
  const text = ' { "192" : {"a":"\\"}\\\\" , "a":[ true,{} , null ]} , "48":-1, "\\u0031\\u0039\\u0032" : 2.0 } ';
  const value = parseOrderedJson(text, (name) => repeated.push(name));
  assert.ok(value instanceof JsonObject);
  assert.deepEqual(
    [...value],
    [
      ["192", 2],
      ["48", -1n],
    ],
  );
  assert.deepEqual(repeated, ["a", "192"]);
  assert.equal(stringifyJson(value), '{"192":2,"48":-1}');
});

test("malformed texts are refused, whatever their depth", () => {
  for (const text of ["", "{", '{"a":1,}', "\ufeff{}", "01", "'a'"]) {
    assert.throws(() => parseOrderedJson(text), SyntaxError, text);
    assert.throws(() => parseTypedJson(text), SyntaxError, text);
  }
  // The ordered parser keeps its open containers in a list instead of calling itself, so its own
  // scan uses no stack per level.
  const depth = 5000;
  assert.doesNotThrow(() => parseOrderedJson("[".repeat(depth) + "]".repeat(depth)));
});

test("what JSON can't hold is written as the built-in writer does", () => {
  const value = { a: undefined, b: [undefined, Number.NaN], c: new Date(0), d: "\u2028\ud800" };
  assert.equal(stringifyJson(value), JSON.stringify(value));
});
