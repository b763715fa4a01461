/*
 * Runs stored blocks through readText and writes the result twice: in full as Markdown, and in the
 * short form that isLine asks for. Each case gives the columns of a block as they are stored, with
 * one marker in the annotated text for each entry of its blocks. The expected texts cover the
 * whole way from columns to output, so a change in a step between, such as joining marks or dating
 * tasks, shows up here. Small builders make the marks, blocks and tasks, and one parameterised
 * test at the end goes through the table.
 */
import { expect, it } from "vitest";
import { BLOCK_MARKER as M } from "./annotated-text.ts";
import { readText, type StoredText } from "./read-text.ts";
import { writeText } from "./write-text.ts";

/**
 * A range includes its start, excludes its end and counts the markers too. In "The rent is 900850
 * euros" the T stands at 1, so [13..15) is "90" and [15..16) the next "0". These two marks of
 * different types touch, and the expected text has one pair of signs around "900". The reverse
 * holds across paragraphs: [1..9) runs over the marker at 4 and must come out as two pairs,
 * without the space at its end.
 */
const mark = (type: string, range: string, attributes = {}) => ({ type, range, attributes });
/**
 * A block has no range: its place in the list ties it to the marker with the same place in the
 * text. Adding a block to a case therefore means adding a marker too. The parents are the types of
 * the blocks around it, outermost first. They aren't ids, so a paragraph in a callout within a
 * callout has "callout" twice.
 */
const block = (type: string, parents: string[] = [], attributes = {}) => ({ type, parents, attributes });
/**
 * Has none of the notes that addNoted looks for, so the cases with it show what comes from blocks
 * and marks alone.
 */
const word = { processed_data: { datasource: "word" } };
/**
 * With this format, isMarkup takes content that begins with "<" for markup. Several cases shorten
 * such content to "<div>…</div>" or the like, and what they expect comes from the annotated text
 * and blocks.
 */
const evernote = { format: "enml", processed_data: { datasource: "evernote" } };
/**
 * The marker goes before the content, so a position in the annotated text is one higher than in
 * the content. Metadata that is passed replaces the default as a whole and isn't merged with it:
 * the clause "(a)" has to name its own datasource.
 */
const paragraph = (content: string, annotations_marks: object[], metadata: object = word): StoredText => ({
  content,
  annotations_text: M + content,
  annotations_blocks: [block("paragraph")],
  annotations_marks,
  metadata,
});
/**
 * Has the shape of an entry in component_entities, with the dates among the properties beside the
 * title. The reminder in the case below is built from local time, where month 1 is February, so
 * 09:05 is expected in whatever time zone the test runs. The due date names UTC and is shown
 * without a time.
 */
const task = (title: string, dates: object) => ({
  entity_type: "Task",
  entity_subtype: "evernote",
  entity_properties: { title, ...dates },
});

/**
 * The last text may be left out where the short form is the same as the Markdown. Many cases pair
 * something that must change with something similar that must not: in "€ 1299 or 5001" both the 99
 * and the last 1 are raised, but only the 1 links to a block, so it becomes [^1] and the 99
 * becomes ^99. In the quotation, the list starts at 2 and its items say "bullet", yet 2 and 3 are
 * expected.
 */
const CASES: readonly [what: string, stored: StoredText, text: string, line?: string][] = [
  [
    "commands as they were typed",
    paragraph(
      "<command-message>review is running…</command-message>\n<command-name>/review</command-name>\n<command-args>the **last** commit</command-args>",
      [],
      { processed_data: { datasource: "claude-code-local" } },
    ),
    "/review the **last** commit",
  ],
  [
    "changed amounts",
    paragraph("The rent is 900850 euros", [
      mark("delete", "[13..15)"),
      mark("styled_span", "[15..16)", { style: { strikethrough: true } }),
    ]),
    "The rent is ~~900~~850 euros",
  ],
  [
    "what is crossed out across paragraphs",
    {
      content: "<div><s>one</s></div><div><s>two </s></div>",
      annotations_text: `${M}one${M}two `,
      annotations_blocks: [block("paragraph"), block("paragraph")],
      annotations_marks: [mark("delete", "[1..9)")],
      metadata: evernote,
    },
    "~~one~~\n~~two~~",
    "~~one~~ ~~two~~",
  ],
  [
    "links by name, and addresses once",
    paragraph("Get your ticket at https://example.org/ or example.org/a…", [
      mark("link", "[5..16)", { url: "https://example.org/88123" }),
      mark("link", "[20..40)", { url: "https://example.org/" }),
      mark("link", "[44..58)", { url: "https://www.example.org/abc" }),
    ]),
    "Get [your ticket](https://example.org/88123) at https://example.org/ or https://www.example.org/abc",
    "Get your ticket at https://example.org/ or example.org/a…",
  ],
  [
    "raised text and signs of footnotes",
    paragraph("€ 1299 or 5001", [
      mark("superscript", "[5..7)"),
      mark("superscript", "[14..15)"),
      mark("link", "[14..15)", { url: "kestrune://internal/1/block/note" }),
    ]),
    "€ 12^99 or 500[^1]",
    "€ 12^99 or 500",
  ],
  [
    "a letter that an assistant wrote into a file",
    {
      content: JSON.stringify({ path: "/home/letter.md", file_text: "# Rent\n\nDear **Ann**\n" }),
      annotations_text: `${M}${M}Rent${M}Dear Ann`,
      annotations_blocks: [
        block("artifact", [], { title: "letter.md" }),
        block("heading", ["artifact"]),
        block("paragraph", ["artifact"]),
      ],
      annotations_marks: [mark("strong", "[12..15)")],
      metadata: { processed_data: { datasource: "claude", contentType: "raw" } },
    },
    "**letter.md**\n\n# Rent\n\nDear **Ann**",
    "Rent Dear Ann",
  ],
  [
    "what an assistant changed in a letter",
    {
      content: JSON.stringify({ path: "/home/letter.md", old_str: "900 euros", new_str: "850 euros" }),
      annotations_text: `${M}${M}-900 euros\n+850 euros`,
      annotations_blocks: [
        block("artifact", [], { title: "letter.md", command: "update" }),
        block("fence", ["artifact"]),
      ],
      metadata: { processed_data: { datasource: "claude", contentType: "raw" } },
    },
    "**Changes to letter.md**\n-900 euros\n+850 euros",
    "-900 euros\n+850 euros",
  ],
  [
    "a task of a Markdown note",
    {
      content: "- Pay [[Ann|her]] **now**",
      annotations_text: `${M}${M}${M}Pay [[Ann|her]] now`,
      annotations_blocks: [
        block("bullet_list"),
        block("list_item", ["bullet_list"]),
        block("paragraph", ["bullet_list", "list_item"]),
      ],
      annotations_marks: [mark("strong", "[19..22)")],
      metadata: {
        blockType: "listItem",
        markerType: "checkbox",
        isChecked: true,
        component_entities: [
          { entity_subtype: "markdown-note", entity_properties: { asset_uri: "Ann", target_uid: "Ann.md" } },
        ],
      },
    },
    "- [x] Pay [[Ann|her]] **now**",
    "☑ Pay her now",
  ],
  [
    "when tasks are due",
    {
      content: "<ul>…</ul>",
      annotations_text: `${M}${M}Call the plumber${M}Rest`,
      annotations_blocks: [
        block("bullet_list"),
        block("list_item", ["bullet_list"], { markerType: "checkbox", isChecked: false }),
        block("list_item", ["bullet_list"], { markerType: "checkbox", isChecked: true }),
      ],
      metadata: {
        ...evernote,
        component_entities: [
          task("Call the plumber", {
            due_date: "2024-03-01T12:00:00.000Z",
            due_date_ui_option: "date_only",
            time_zone: "UTC",
            reminders: [new Date(2024, 1, 28, 9, 5).toISOString()],
          }),
        ],
      },
    },
    "- [ ] Call the plumber (due 1 March 2024, reminder on 28 February 2024 at 09:05)\n- [x] Rest",
    "☐ Call the plumber (due 1 March 2024, reminder on 28 February 2024 at 09:05) ☑ Rest",
  ],
  [
    "callouts within callouts",
    {
      content: "like this",
      annotations_text: `${M}${M}${M}like this`,
      annotations_blocks: [
        block("callout", [], { title: "Can they be nested?", rawType: "question" }),
        block("callout", ["callout"], { title: "Yes", rawType: "todo" }),
        block("paragraph", ["callout", "callout"]),
      ],
      metadata: {
        blockType: "callout",
        rawContent: "> [!question] Can they be nested?\n> > [!todo] Yes\n> > like this",
      },
    },
    "> [!question] Can they be nested?\n> > [!todo] Yes\n> > like this",
    "Can they be nested? Yes like this",
  ],
  [
    "a quotation with a numbered list, and what follows",
    {
      content: "<blockquote>…</blockquote>",
      annotations_text: `${M}${M}Bring:${M}${M}${M}a towel${M}${M}a hat${M}Bye`,
      annotations_blocks: [
        block("blockquote"),
        block("paragraph", ["blockquote"]),
        block("ordered_list", ["blockquote"], { start: 2 }),
        block("list_item", ["blockquote", "ordered_list"], { markerType: "bullet" }),
        block("paragraph", ["blockquote", "ordered_list", "list_item"]),
        block("list_item", ["blockquote", "ordered_list"], { markerType: "bullet" }),
        block("paragraph", ["blockquote", "ordered_list", "list_item"]),
        block("paragraph"),
      ],
      metadata: evernote,
    },
    "> Bring:\n> 2. a towel\n> 3. a hat\n\nBye",
    "Bring: 2. a towel 3. a hat Bye",
  ],
  [
    "lists in the cells of a table",
    {
      content: "Bring:\ta towel\na hat\n\t\nRest",
      annotations_text: `${M}${M}${M}Bring:${M}${M}a towel${M}a hat${M}${M}${M}${M}${M}Rest`,
      annotations_blocks: [
        block("table"),
        block("table_row", ["table"]),
        block("table_cell", ["table", "table_row"]),
        block("table_cell", ["table", "table_row"]),
        block("list_item", ["table", "table_row", "table_cell"]),
        block("list_item", ["table", "table_row", "table_cell"]),
        block("table_row", ["table"]),
        block("table_cell", ["table", "table_row"]),
        block("table_cell", ["table", "table_row"]),
        block("table_row", ["table"]),
        block("table_cell", ["table", "table_row"]),
      ],
      metadata: word,
    },
    "Bring:\t- a towel\n- a hat\n\t\nRest",
    "Bring: | a towel a hat  |  Rest",
  ],
  [
    "clauses with their numbers",
    paragraph("The rent is due", [], {
      original: { listMarker: "(a)" },
      processed_data: { datasource: "pdf" },
    }),
    "(a) The rent is due",
  ],
  [
    "pictures in their places, and no attachment",
    {
      content: "<div>…</div>",
      annotations_text: `${M}${M}Our boat: ${M}${M}`,
      annotations_blocks: [
        block("blockquote"),
        block("paragraph", ["blockquote"]),
        { ...block("evernote_media", ["blockquote", "paragraph"], { hash: "0a" }), selfClosing: true },
        {
          ...block("media", [], { source: "metadata", sha256: "1", filename: "boat.jpg" }),
          selfClosing: true,
        },
      ],
      metadata: {
        ...evernote,
        component_entities: [
          {
            entity_properties: {
              md5_hash: "0a",
              sha256: "1",
              resource_uri: "res://1.jpg",
              filename: "boat.jpg",
            },
          },
        ],
      },
    },
    "> Our boat: ![[boat.jpg]]",
    "Our boat:",
  ],
  [
    "a mail as Markdown, with what its HTML said besides",
    paragraph(
      "Total: € 1299 850, your ticket",
      [mark("superscript", "[12..14)"), mark("link", "[20..31)", { url: "https://example.org/8" })],
      {
        rawContent:
          "**Total:** <s>€ 12<sup>99</sup></s> 8<sub>50</sub>, \\<s>`<s>` [your ticket](https://example.org/8)",
        processed_data: { blockType: "email-body", datasource: "mbox" },
      },
    ),
    "**Total:** ~~€ 12^99~~ 850, \\<s>`<s>` [your ticket](https://example.org/8)",
    "Total: € 12^99 850, your ticket",
  ],
];

// Tuples become objects because the title takes $what from a property by name. The default for
// line applies to tuples with three entries.
it.each(CASES.map(([what, stored, text, line = text]) => ({ what, stored, text, line })))(
  "reads and writes $what",
  ({ stored, text, line }) => {
    // Both forms are written from this one result, so a writeText that changed its argument could
    // spoil the second comparison.
    const read = readText(stored);
    // In the mail case no mark tells that "Total:" is bold. That can only come from rawContent,
    // whose HTML tags turn into signs while the escaped <s> and the one in backticks stay as they
    // are.
    expect(writeText(read)).toBe(text);
    // Here links lose their addresses, pictures and signs of footnotes vanish, boxes become ☐ or
    // ☑, and cells are parted by a bar. Paragraphs are joined by spaces, but breaks within a block
    // remain, as between "-900 euros" and "+850 euros".
    expect(writeText(read, { isLine: true })).toBe(line);
  },
);
