/*
 * Checks which bytes decodeAgentText accepts as text and which it turns down for their size, their
 * zeros or their beginning.
 */
import { expect, it } from "vitest";
import { decodeAgentText, MAX_AGENT_TEXT_BYTES } from "./classify-agent-file.ts";

it.each([
  ["a text in UTF-16", Buffer.from("\uFEFFGrüße", "utf16le"), true],
  ["an empty file", Buffer.alloc(0), true],
  ["a picture", Buffer.from("\x89PNG\r\n\x1A\n\0\0\0\rIHDR", "latin1"), false],
  ["a small PDF document without zeros", Buffer.from("%PDF-1.4\n1 0 obj"), false],
  ["a very long text", Buffer.alloc(MAX_AGENT_TEXT_BYTES + 1, "a"), false],
])("knows whether the vault keeps what %s says", (_file, bytes, isKept) => {
  // Compares with undefined because an empty file gives an empty text, which is kept though it is
  // falsy.
  expect(decodeAgentText(bytes) !== undefined).toBe(isKept);
});
