/*
 * Checks the metadata of compiled notes from end to end: the note as a whole, single blocks of
 * various kinds, and the tasks of a group. Each case builds a note from a body, processes it and
 * compiles it; the first result describes the note, the next its first block.
 */
import { expect, it } from "vitest";
import type { EnexNoteData } from "../../enex/enex-note.ts";
import { processEnexNote } from "../../notes/process-enex-note.ts";
import { createNote } from "../../testing/parsed-note.ts";
import { EnmlBlockCompiler } from "../blocks/enml-block-compiler.ts";

function metadataOf(body: string, data?: Partial<EnexNoteData>) {
  const note = createNote(body, data);
  // The returned value isn't used: the note is changed in place, and that has to happen before it
  // is compiled.
  processEnexNote(note);
  return new EnmlBlockCompiler().compile(note).map(({ metadata }) => metadata!);
}

it("describes a note", () => {
  const noteAttributes = { author: "Ann", latitude: 1, longitude: 2, reminderTime: "20240201T000000Z" };
  const body = '<div>H<b>i</b> <a href="https://a.example">you</a></div><div>and me</div>';
  const [root] = metadataOf(body, { tags: ["x"], noteAttributes });
  // The four words are "Hi", "you", "and" and "me": a bold letter doesn't split a word, while the
  // end of a div does.
  expect(root!.entity).toMatchObject({
    type: "Note",
    properties: {
      title: "Note",
      tags: ["x"],
      created_at: "2024-01-31T12:00:00.000Z",
      author: "Ann",
      word_count: 4,
      forward_links: ["https://a.example"],
      has_media: false,
      latitude: 1,
      longitude: 2,
      reminder_time: "2024-02-01T00:00:00.000Z",
    },
  });
  // An exact comparison, so it also shows that a note without styles gets no cssProperties.
  expect(root!.original).toEqual({ ast: {}, noteAttributes });
});

it.each([
  ["<h2>A <i>b</i></h2>", "heading", { heading_level: 2, title: "A b", word_count: 2 }],
  ["<ol><li>a</li></ol>", "list", { list_type: "ordered" }],
  [
    "<table><tr><th>a</th><th>b</th></tr><tbody><tr><td>c</td></tr></tbody><tfoot><tr/></tfoot></table>",
    "table",
    { table_data: { rows: 2, columns: 2, hasHeader: true } },
  ],
  ['<a href="x"><h1>a</h1><p/></a>', "heading", { heading_level: 1 }],
  ["<en-crypt>x</en-crypt>", "paragraph", { is_encrypted: true }],
  ['<div><en-todo checked="true"/>a</div>', "paragraph", { has_checkbox: true, checkbox_checked: true }],
])("describes the block %s", (body, kind, properties) => {
  const [, block] = metadataOf(body);
  // Only the start of the path is compared, because modifiers such as "encrypted" may follow.
  expect(block!.shape!.slice(0, 3)).toEqual(["document", "item", kind]);
  expect(block!.entity!.properties).toMatchObject(properties);
});

it("lists the tasks of a group", () => {
  // The first task has an id longer than eight characters and a due date that is no time, which
  // must not make it fail. The second has neither id nor status and so falls back to its index and
  // "pending". Both belong to the group by "a1".
  const tasks = [
    {
      title: "a",
      taskStatus: "completed",
      noteLevelID: "0123456789",
      taskGroupNoteLevelID: "a1",
      dueDate: "never",
    },
    { title: "b", taskGroupNoteLevelID: "a1" },
  ];
  const [, block] = metadataOf('<div style="--en-task-group:true;--en-id:a1"/>', { tasks });
  expect(block!.shape).toEqual(["document", "item", "task-group"]);
  expect(block!.entity).toMatchObject({
    variant: "task-group",
    properties: { task_count: 2, completed_count: 1 },
  });
  expect(block!.component_entities).toMatchObject([
    {
      component_id: "task-01234567",
      entity_type: "Task",
      entity_properties: { status: "completed", title: "a" },
    },
    { component_id: "task-1", entity_properties: { status: "pending", title: "b" } },
  ]);
});
