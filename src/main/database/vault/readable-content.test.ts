import { expect, it } from "vitest";
import { withReadableContent } from "./readable-content.ts";
import { addRow, tempVault } from "./testing/temp-vault.ts";

const PARAGRAPH = { id: "a1", type: "paragraph", parents: [], attributes: {} };
const WORD = { processed_data: { datasource: "word" } };

function start() {
  const vault = tempVault();
  const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
  const add = (content: string, marks: readonly object[] = [], metadata: object = WORD) => ({
    content,
    _id: addRow(vault, "block", {
      datastore,
      content,
      annotations_text: `\uFFFC${content}`,
      annotations_blocks: JSON.stringify([PARAGRAPH]),
      annotations_marks: JSON.stringify(marks.map((mark, index) => ({ id: `a${index + 2}`, ...mark }))),
      metadata: JSON.stringify(metadata),
    }),
  });
  return { vault, add };
}

const crossedOut = (start: number, end: number) => ({
  type: "delete",
  range: `[${start}..${end})`,
  attributes: {},
});

it("tells what stands beside the content, and leaves the rest as it is", () => {
  const { vault, add } = start();
  const url = `https://click.example.org/${"x".repeat(300)}`;
  const link = { type: "link", range: "[1..12)", attributes: { url } };
  const blocks = [
    add("The rent is 900850 euros", [crossedOut(13, 16)]),
    add("Your ticket", [link]),
    add("- Pay the rent", [], { blockType: "listItem", markerType: "checkbox", isChecked: true }),
    add("<command-name>/clear</command-name>", [], { processed_data: { datasource: "claude-code-local" } }),
    add("Ferries", [], { entity: { type: "Bookmark", properties: { url: "https://ferry.example.org/" } } }),
    add("Nothing  else\n"),
  ];
  expect(withReadableContent(vault.raw, blocks).map(({ content }) => content)).toEqual([
    "The rent is ~~900~~850 euros",
    `[Your ticket](${url})`,
    "- [x] Pay the rent",
    "/clear",
    "Ferries\nhttps://ferry.example.org/",
    "Nothing  else\n",
  ]);
});

it("gives a line without signs of Markdown", () => {
  const { vault, add } = start();
  const block = add("## Our *boat*", [], { blockType: "heading" });
  vault.run("UPDATE block SET annotations_text = ? WHERE _id = ?", "\uFFFCOur boat", block._id);
  const read = (isLine: boolean) => withReadableContent(vault.raw, [block], { isLine })[0]?.content;
  expect([read(false), read(true)]).toEqual([block.content, "Our boat"]);
});

it("reads no more of a long text than is wanted", () => {
  const { vault, add } = start();
  const sentence = "The rent is 900850 euros. ";
  const marks = Array.from({ length: 500 }, (_, index) => {
    const place = index * sentence.length + 13;
    return crossedOut(place, place + 3);
  });
  const block = add(sentence.repeat(500), marks);
  const [read] = withReadableContent(vault.raw, [block], { mostCharacters: 40 });
  expect(read!.content).toBe("The rent is ~~900~~850 euros. The rent i");
});

it("reads the row of a table by its cells, which alone know what is crossed out", () => {
  const { vault, add } = start();
  const row = add("900850\teuros", [], { processed_data: { datasource: "word", blockType: "table-row" } });
  const cells = [add("900850", [crossedOut(1, 4)]), add("euros")];
  for (const [sequence, { _id }] of cells.entries()) {
    vault.run("UPDATE block SET container = ?, sequence = ? WHERE _id = ?", row._id, sequence, _id);
  }
  expect(withReadableContent(vault.raw, [row])).toMatchObject([{ content: "~~900~~850\teuros" }]);
});
