/*
 * Checks the names and entry words of known and unknown kinds.
 */
import { expect, it } from "vitest";
import { kindOf } from "./datasource-kinds.ts";

it("kinds are called as people know them, and unknown ones by their own name", () => {
  expect([kindOf("chatgpt").name, kindOf("chatgpt").entry]).toEqual([
    "ChatGPT",
    ["conversation", "conversations"],
  ]);
  expect(kindOf("garden-journal").name).toBe("Garden journal");
  // A plain object would find its inherited "constructor" under this name.
  expect(kindOf("constructor").entry).toEqual(["entry", "entries"]);
});
