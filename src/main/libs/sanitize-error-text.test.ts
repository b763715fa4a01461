import { expect, it } from "vitest";
import { sanitizeErrorText } from "./sanitize-error-text.ts";

it.each([
  ["Model not found: gpt-4o (404)", "Model not found: gpt-4o (404)"],
  ["Incorrect API key provided: sk-proj-abc***wxyz.", "Incorrect API key provided: [secret]."],
  ["Incorrect API key provided: my-own-key.", "Incorrect API key provided: [secret]."],
  ["401 for Authorization: Bearer eyJhbGciOi.J9", "401 for Authorization: Bearer [secret]"],
  ['{"api_key":"hidden","model":"small"}', '{"api_key":"[secret]","model":"small"}'],
  ["GET https://ada:pass@example.org/x failed", "GET https://example.org/x failed"],
  ["No mailbox for ada@example.org", "No mailbox for [address]"],
  ["ENOENT: no such file, open '/home/ada/My notes/a.md'", "ENOENT: no such file, open '[path]'"],
  ["Cannot read C:\\Users\\ada\\a.md now", "Cannot read [path] now"],
  ["Failed\n    at run (/home/ada/app.js:1:2)\n    at next", "Failed"],
  ["x".repeat(600), `${"x".repeat(499)}…`],
])("%s", (text, expected) => {
  expect(sanitizeErrorText(text)).toBe(expected);
});
