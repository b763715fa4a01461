import { expect, it } from "vitest";
import { ENML_ALLOWED_ELEMENTS, validateEnml } from "./validate-enml.ts";

it.each([
  ["", []],
  ["1 < 2 and 3 > 2", []],
  ["<?xml version='1.0'?><!DOCTYPE en-note><!-- id --><en-note><DIV>Hi<br/></DIV></en-note>", []],
  ['<a title="id and class" href="x">x</a>', []],
  ["<en-note><script>x</script></en-note>", ["Disallowed ENML element: <script>"]],
  ["</blink>", ["Disallowed ENML element: </blink>"]],
  [
    `<div ID="a" Class='b' onClick=c>x</div>`,
    ["id", "class", "onclick"].map((name) => `Prohibited ENML attribute: ${name} on <div>`),
  ],
])("checks %j", (text, messages) => {
  const { valid, issues, errorCount } = validateEnml(text);
  expect(issues.map(({ message }) => message)).toEqual(messages);
  expect([valid, errorCount]).toEqual([messages.length === 0, messages.length]);
});

it("knows all elements", () => expect(ENML_ALLOWED_ELEMENTS.size).toBe(63));
