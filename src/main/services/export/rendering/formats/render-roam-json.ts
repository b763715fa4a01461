import { isRecord, parseRecord } from "../../../../../../shared/values.ts";
import { quoteForRoam } from "../../transform/rules/rule-basics.ts";
import type { DocumentRow } from "../../working-database/rows.ts";
import { readEntryFacts } from "../entry-facts.ts";
import { type ExportedTree, textOf } from "../exported-tree.ts";
import { headingLevelOf } from "../heading-level-of.ts";
import { leaveOutTitle } from "../leave-out-title.ts";
import { linkLeftFiles } from "../links/link-left-files.ts";
import type { LinkTargets } from "../links/link-targets.ts";
import { nestItems } from "../nest-items.ts";
import { rowsToShow } from "../rows-to-show.ts";
import type { TextOutput } from "../text-file.ts";
import { titlePage } from "../title-page.ts";

const LOWEST_HEADING = 3;
const KEPT_FIELD = /"(?::block\/)?heading"|"(?::children\/)?view-type"/;

/** A list with one page. The root is the page itself. */
export function renderRoamJson(
  tree: ExportedTree,
  output: TextOutput,
  targets: Pick<LinkTargets, "titleOf">,
): void {
  const { root, footnotes } = tree;
  const title = titlePage(root);
  output.write(`[\n  {\n    "title": ${JSON.stringify(targets.titleOf(root._id))},\n    "children": [`);
  const blocks = new BlockWriter(output);
  for (const row of linkLeftFiles(leaveOutTitle(nestItems(rowsToShow(tree)), title), tree.files)) {
    const text = row.quotes ? quoteForRoam(textOf(row)) : textOf(row);
    if (row.depth > 0) blocks.add(row.depth, row.source_uid, text, keptFieldsOf(row));
    // The page shows only its title, which can be the beginning of a longer text.
    else if (text !== "" && text !== title) blocks.add(1, `${row.source_uid}-text`, text);
  }
  for (const { id, content } of footnotes) blocks.add(1, `fn-${id}`, `[^${id}]: ${content}`);
  blocks.end();
  output.write(
    `${[...keptFieldsOf(root), ...timesOf(root)].map((field) => `,\n    ${field}`).join("")}\n  }\n]`,
  );
}

/** Writes nested blocks one after the other, each before what it contains. */
class BlockWriter {
  readonly #output: TextOutput;
  /** What still has to follow the children of each open block. */
  readonly #ends: (readonly string[])[] = [];
  #isFirstChild = true;

  constructor(output: TextOutput) {
    this.#output = output;
  }

  /** `fields` follow the children. */
  add(depth: number, uid: string, text: string, fields: readonly string[] = []): void {
    while (this.#ends.length >= depth) this.#close();
    const margin = marginAt(depth);
    const start = `${this.#isFirstChild ? "" : ","}\n${margin}{\n${margin}  `;
    this.#output.write(
      `${start}"uid": ${JSON.stringify(uid)},\n${margin}  "string": ${JSON.stringify(text)},\n${margin}  "children": [`,
    );
    this.#ends.push(fields);
    this.#isFirstChild = true;
  }

  end(): void {
    while (this.#ends.length > 0) this.#close();
    this.#closeChildren(0);
  }

  #close(): void {
    const depth = this.#ends.length;
    const margin = marginAt(depth);
    this.#closeChildren(depth);
    const fields = this.#ends.pop()!.map((field) => `,\n${margin}  ${field}`);
    this.#output.write(`${fields.join("")}\n${margin}}`);
    this.#isFirstChild = false;
  }

  #closeChildren(depth: number): void {
    this.#output.write(this.#isFirstChild ? "]" : `\n${marginAt(depth)}  ]`);
  }
}

/** Of a block with its braces. */
function marginAt(depth: number): string {
  return `${"    ".repeat(depth)}  `;
}

/** The import keeps them under the names of the graph's own database, some of them as texts. */
function keptFieldsOf(row: DocumentRow): string[] {
  const { metadata } = row;
  if (headingLevelOf(row) > 0) return writeFields({ heading: LOWEST_HEADING });
  if (!metadata || !KEPT_FIELD.test(metadata)) return [];
  const values = parseRecord(metadata) ?? {};
  const original = isRecord(values.original) ? values.original : {};
  const { ":block/heading": level, ":children/view-type": viewType } = original;
  const fields = {
    heading: values.heading ?? (Number(level) || undefined),
    "view-type": values["view-type"] ?? (viewType ? String(viewType).replace(/^:/, "") : undefined),
  };
  return writeFields(fields);
}

const writeFields = (fields: object): string[] =>
  Object.entries(fields)
    .filter(([, value]) => value !== undefined)
    .map(([name, value]) => `"${name}": ${JSON.stringify(value)}`);

/** In milliseconds, as Roam has them. */
function timesOf(root: DocumentRow): string[] {
  const { created, updated } = readEntryFacts(root);
  return [
    ...(created ? [`"create-time": ${Date.parse(created)}`] : []),
    ...(updated ? [`"edit-time": ${Date.parse(updated)}`] : []),
  ];
}
