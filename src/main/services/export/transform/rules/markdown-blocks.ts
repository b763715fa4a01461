/*
 * Writes the blocks of a Markdown document from children that are already rendered. Tables are
 * built from the inside out: `writeCell` opens each cell with a bar, the rule for rows adds the
 * last bar, and `writeTable` then reads the finished rows as lines, so these three have to agree
 * on the form of a row. Callouts and thinking blocks share `writeCallout`. Text that must stay on
 * one line, such as headings, titles and cells, goes through `joinLines`.
 */
import { fenceCode } from "../../../../features/import-v2/shared/markdown/fence-code.ts";
import { createAttributeRule, createPassthroughRule, createWrapRule } from "../rule-families.ts";
import type { AnnotationAttributes, TransformRule } from "../transform-rule.ts";
import { NO_LOSS, numberIn, quoteLines, ruleFor, SMALL_LOSS, textIn } from "./rule-basics.ts";

const MARKDOWN = "markdown";
/**
 * The sign follows the type of a callout, as in `[!note]-` for a closed one. Any other value of
 * `fold` writes no sign.
 */
const FOLD_SIGNS: Readonly<Record<string, string>> = { open: "+", closed: "-" };

const blockRule = (type: string, render: (text: string, attributes: AnnotationAttributes) => string) =>
  createAttributeRule({ ...ruleFor(type, MARKDOWN), ...NO_LOSS, groups: ["container"], render });

export const MARKDOWN_BLOCK_RULES: readonly TransformRule[] = [
  createPassthroughRule({ ...ruleFor("paragraph", MARKDOWN), id: "text-to-markdown" }),
  blockRule("heading", writeHeading),
  blockRule("blockquote", quoteLines),
  blockRule("bullet_list", alignItems),
  blockRule("ordered_list", alignItems),
  ...["fence", "code_block"].map((type) =>
    blockRule(type, (code, attributes) => fenceCode(code, textIn(attributes, "language", "info") ?? "")),
  ),
  blockRule("table", writeTable),
  createWrapRule({ ...ruleFor("table_row", MARKDOWN), prefix: "", suffix: "|", groups: ["container"] }),
  blockRule("table_cell", writeCell),
  ...["thematic_break", "horizontal_rule"].map((type) => blockRule(type, () => "---")),
  blockRule("frontmatter", (yaml) => (yaml.startsWith("---") ? yaml : `---\n${yaml}\n---`)),
  blockRule("callout", writeCallout),
  createAttributeRule({
    ...ruleFor("thinking_block", MARKDOWN),
    ...SMALL_LOSS,
    groups: ["advanced", "reasoning"],
    suppressWhenDisabled: true,
    // The result begins with `> [!quote]- Thinking`. The attribute `fullContent` is used only when
    // the children gave no text.
    render: (text, attributes) =>
      writeCallout(text || (textIn(attributes, "fullContent") ?? ""), {
        calloutType: "quote",
        fold: "closed",
        title: "Thinking",
      }),
  }),
  blockRule("artifact", (text, attributes) => {
    const title = textIn(attributes, "title");
    return title === undefined ? text : `**${oneLine(title)}**\n\n${text}`;
  }),
  blockRule("tool_use", (text, attributes) => {
    const input = textIn(attributes, "inputJson");
    const call = `Tool: \`${textIn(attributes, "toolName") ?? "unknown"}\``;
    // A missing input or an empty result is filtered out, so no stray blank lines remain between
    // the parts.
    return [call, input && fenceCode(input, "json"), text].filter(Boolean).join("\n\n");
  }),
  createPassthroughRule(ruleFor("tool_result", MARKDOWN)),
];

function writeHeading(text: string, attributes: AnnotationAttributes): string {
  // Markdown knows levels 1 to 6: a level of 9 becomes 6, 0 becomes 1, and a missing one counts as
  // 1. In the text, `C #` becomes `C \#`, while `C#` stays, as no blank precedes its sign.
  const level = Math.min(Math.max(numberIn(attributes, "level") ?? 1, 1), 6);
  // Signs at the end would only close the heading.
  return `${"#".repeat(level)} ${oneLine(text).replace(/(?<=^|\s)#+$/, "\\$&")}`;
}

/** Inner lists are aligned with the text of their item, which has a marker of its own width. */
function alignItems(items: string): string {
  // The first line sets how much is removed: `  - a\n    b` becomes `- a\n  b`, so deeper lines
  // keep their distance from it. Lines with less indentation stay as they are.
  const [indentation = ""] = /^ */.exec(items) ?? [];
  return indentation === "" ? items : items.replaceAll(new RegExp(`^${indentation}`, "gm"), "");
}

const ALIGNMENTS: Readonly<Record<string, string>> = { left: ":---", right: "---:", center: ":---:" };

/** A table of Markdown has a row of names; one that has none gets an empty one. */
function writeTable(rows: string, { align, hasHeaders }: AnnotationAttributes): string {
  const [first = "", ...others] = rows.split("\n");
  // Bars are counted, not cells: `| a | b |` has three of them and so two columns. Bars within a
  // cell don't count, because `writeCell` has put a backslash before them.
  const columns = first.match(/(?<!\\)\|/g)?.length ?? 1;
  const alignments = Array.isArray(align) ? align : [];
  const cells = Array.from({ length: columns - 1 }, (_, index) => ALIGNMENTS[alignments[index]] ?? "---");
  const delimiter = `| ${cells.join(" | ")} |`;
  // Only an explicit `false` adds the empty row, `|  |  |` for two columns; if `hasHeaders` is
  // missing, the first row serves as the names.
  const header =
    hasHeaders === false ? [`${"|  ".repeat(columns - 1)}|`, delimiter, first] : [first, delimiter];
  return [...header, ...others].join("\n");
}

function writeCell(text: string, attributes: AnnotationAttributes): string {
  // A line end would end the row, so lines are joined with `<br>`. Markdown has no cells that span
  // columns: a span of 3 gives `| a |  |  `, which keeps later cells in their columns.
  const line = joinLines(text.replaceAll("|", "\\|"), "<br>");
  return `| ${line} ${"|  ".repeat((numberIn(attributes, "colSpan") ?? 1) - 1)}`;
}

/** A quote with a title, as note-taking programs show it in a box. */
function writeCallout(written: string, attributes: AnnotationAttributes): string {
  const type = textIn(attributes, "rawType", "calloutType") ?? "note";
  // With `isTitled`, the first line of the text is the title and the blank lines after it go:
  // `Trip\n\nPack` gives the title `Trip` and the text `Pack`. If that line is empty, the title
  // attribute and the whole text are used.
  const [, firstLine, below = ""] =
    (attributes.isTitled === true && /^([^\n]*)\n*(.*)$/s.exec(written)) || [];
  const [title, text] = firstLine ? [firstLine, below] : [textIn(attributes, "title"), written];
  // A title that only repeats the type is left out, whatever its case: `Note` on a `note` writes
  // just `> [!note]`.
  const isNamedByType = title?.toLowerCase() === type.toLowerCase();
  const sign = FOLD_SIGNS[String(attributes.fold)] ?? "";
  const header = `> [!${type}]${sign}${title === undefined || isNamedByType ? "" : ` ${oneLine(title)}`}`;
  return text === "" ? header : `${header}\n${quoteLines(text)}`;
}

const oneLine = (text: string): string => joinLines(text, " ");

/** A backslash at the end of a line is a line break. */
function joinLines(text: string, separator: string): string {
  const lines = text.split("\n").map((line) => line.trim());
  // Joining removes the line end that a backslash stood for, so the backslash goes too. Two
  // backslashes are an escaped one and stay, as does whatever ends the last line.
  return lines
    .filter((line) => line !== "")
    .map((line, index, { length }) => (index < length - 1 ? line.replace(/(?<!\\)\\$/, "") : line))
    .join(separator);
}
