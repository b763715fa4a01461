/*
 * Checks the Markdown that `CanvasReader` makes of canvas calls, where creating shows the whole
 * text and updating shows either the new text or a diff. A call is a pair of recipient and JSON
 * text, and the table gives for each case the calls and what the last one should read as.
 */
import { expect, it } from "vitest";
import { CanvasReader } from "./canvas-reader.ts";

const create = (type: string, name: string, content: string) =>
  ["canmore.create_textdoc", JSON.stringify({ name, type, content })] as const;
const update = (...updates: readonly [pattern: string, replacement: string][]) =>
  [
    "canmore.update_textdoc",
    JSON.stringify({ updates: updates.map(([pattern, replacement]) => ({ pattern, replacement })) }),
  ] as const;

// Patterns are regular expressions, so the diff is expected to show an escaped `Hi\.` as plain
// `Hi.`.
it.each([
  [
    "a letter",
    [create("document", "Speech", "Dear *guests*\n\nWelcome")],
    "**Speech**\n\nDear *guests*\n\nWelcome",
  ],
  ["a letter that begins with its title", [create("document", "Speech", "# Speech\n\nHi")], "# Speech\n\nHi"],
  [
    "code",
    [create("code/python", "__my_tea__ [2]", "tea()\n")],
    "**\\_\\_my_tea\\_\\_ \\[2\\]**\n\n```python\ntea()\n```",
  ],
  ["a new text", [create("document", "Speech", "Hi"), update([".*", "Dear guests"])], "Dear guests"],
  ["new code", [create("code/react", "Tea", "1"), update([".*", "<Tea />"])], "```tsx\n<Tea />\n```"],
  [
    "changes",
    [update(["Hi\\.\\nDear", "Hello.\nDearest"], ["Bye", ""])],
    "```diff\n-Hi.\n-Dear\n+Hello.\n+Dearest\n```\n\n```diff\n-Bye\n```",
  ],
  [
    "nothing in a call that was cut off",
    [["canmore.create_textdoc", '{"name":"Speech","content":"De']],
    undefined,
  ],
  [
    "nothing in a change without a text",
    [["canmore.update_textdoc", '{"updates":[{"pattern":".*"}]}']],
    undefined,
  ],
  ["nothing in a comment", [["canmore.comment_textdoc", '{"comments":[]}']], undefined],
  ["nothing in an answer", [["all", create("document", "Speech", "Hi")[1]]], undefined],
] as const)("reads %s", (_, calls, expected) => {
  // One reader gets all calls of a case in order, since an update can depend on what was created
  // before: `.*` after `code/react` gives a `tsx` block.
  const reader = new CanvasReader();
  const texts = calls.map(([recipient, text]) =>
    reader.read({ recipient, content: { content_type: "code", text } }),
  );
  expect(texts.at(-1)).toBe(expected);
});
