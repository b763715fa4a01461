/*
 * Checks the record that serializeError makes of primitives, plain objects, error-like objects and
 * real errors, including one whose getter throws.
 */
import { describe, expect, it } from "vitest";
import { serializeError } from "./serialize-error.ts";

const refuse = () => {
  throw new Error("not readable");
};

describe("serializeError", () => {
  // The TypeError has an empty message and stack: its type serves as the message, the stack is
  // left out, and the number 404 becomes text.
  it.each([
    [undefined, { message: "undefined", type: "undefined" }],
    [null, { message: "null", type: "null", inspect: "null" }],
    ["plain text", { message: "plain text", type: "string" }],
    [12n, { message: "12", type: "bigint" }],
    [{ a: 1 }, { message: "{ a: 1 }", type: "Object", inspect: "{ a: 1 }" }],
    [
      { message: "x", name: "Y" },
      { message: "x", name: "Y", type: "Object", inspect: "{ message: 'x', name: 'Y' }" },
    ],
    [
      Object.assign(new TypeError(""), { code: 404, stack: "" }),
      { message: "TypeError", name: "TypeError", type: "TypeError", code: "404" },
    ],
    [
      Object.defineProperty(new Error("x"), "code", { get: refuse }),
      { message: expect.stringContaining("Error: x"), type: "Error", inspect: expect.any(String) },
    ],
  ])("describes %o", (thrown, description) => {
    expect(serializeError(thrown)).toEqual(description);
  });

  it("keeps its renderings small", () => {
    // The text is cut at 2048 characters; the rest of the 2200 leaves room for the braces, the key
    // and the note about the cut.
    expect(serializeError({ text: "x".repeat(100_000) }).inspect?.length).toBeLessThan(2200);
  });
});
