/*
 * Checks what becomes of a parsed note when it is processed: tasks move into the groups that show
 * them, media get the data of their attachments, and the statistics tell what was found. The last
 * cases test the reading of styles on its own, which is what the groups in the other tests rely on
 * for their ids.
 */
import { expect, it } from "vitest";
import { createAttachment, createNote } from "../testing/parsed-note.ts";
import { extractCssProperties } from "./extract-css-properties.ts";
import { processEnexNote } from "./process-enex-note.ts";

/**
 * The id in the style is what ties a group to its tasks. The default content is a placeholder
 * without checkboxes.
 */
const group = (id: string, content = "<div>Content not supported</div>") =>
  `<div style="--en-task-group:true; --en-id:${id};">${content}</div>`;
/**
 * The default group id is the one that the first test shows. Without a sort weight the field is
 * missing altogether.
 */
const task = (title: string, sortWeight?: string, taskStatus = "open", taskGroupNoteLevelID = "a1") => ({
  title,
  taskStatus,
  taskGroupNoteLevelID,
  ...(sortWeight && { sortWeight }),
});

it("puts tasks in their order into the group that shows them", () => {
  // "B" sorts before "X", so the second task must come first. The third has no group: it is left
  // out of the content but still counts in the total of 3.
  const tasks = [task("last", "X"), task("first", "B", "completed"), task("elsewhere", "A", "open", "")];
  const note = createNote(`<b>${group("a1")}</b>after`, { tasks });
  const { content, taskStats } = processEnexNote(note);
  expect(taskStats).toEqual({ total: 3, completed: 1 });
  const items = [
    { attributes: { checked: true }, taskData: tasks[1], children: [{ value: "first" }] },
    { attributes: { checked: false }, taskData: tasks[0], children: [{ value: "last" }] },
  ];
  // Arrays must match in length too, so this also shows that the placeholder text is gone and that
  // a group inside another element is found.
  expect(content.children).toMatchObject([
    { children: [{ type: "enTaskGroup", groupId: "a1", children: items }] },
    { value: "after" },
  ]);
  // The note itself must hold the processed content as well, not just the result.
  expect(note.children[0].children).toEqual([content]);
});

it("makes tasks of the checkboxes of a group that has no others", () => {
  const boxes = '<div><en-todo checked="true"/>a</div><div><i><en-todo/></i>b</div>';
  // The only task belongs to group a1, so b2 has none and falls back on its two checkboxes, one of
  // them nested in another element.
  const { content } = processEnexNote(createNote(group("b2", boxes), { tasks: [task("other")] }));
  expect(content.children).toMatchObject([
    { children: [{ attributes: { checked: true } }, { attributes: { checked: false } }] },
  ]);
});

it("links what the note shows to its attachments", () => {
  // "AB" finds the attachment "ab" because case does not matter. Nothing has the hash "cd", so it
  // is reported as unresolved.
  const body = '<en-media hash="AB" type="image/png"/><en-media hash="cd" type="image/png"/>';
  const { resourceStats, content } = processEnexNote(
    createNote(body, {}, [createAttachment("ab", "image/png", "Cat.png")]),
  );
  expect(resourceStats).toEqual({ linked: 1, unresolved: [{ hash: "cd", type: "image/png" }] });
  expect(content.children[0]).toMatchObject({
    resource: { data: { mime: "image/png", fileName: "Cat.png" } },
  });
});

it("has nothing to say of a note without a body", () => {
  expect(processEnexNote(createNote(""))).toMatchObject({ content: { children: [] }, outcome: "clean" });
});

// The cases cover a space after the colon, a single hyphen, capitals, and a missing style. In the
// longest one the broken transcription is dropped without harm to its neighbours.
it.each([
  ["--en-task-group: true; --en-id: 0a1b-2c", { enTaskGroup: true, enId: "0a1b-2c" }],
  ["-en-codeblock:true", { enCodeblock: true }],
  ["--EN-ID:ab;color:red", { enId: "ab" }],
  [
    `--en-chs:"${btoa('{"a":1}')}";--en-transcription:'broken';--en-highlight:red`,
    { enChs: { a: 1 }, enHighlight: "red" },
  ],
  [undefined, {}],
])("reads what Evernote notes in the style %s", (style, properties) => {
  expect(extractCssProperties(style)).toEqual(properties);
});
