import type { Literal, PhrasingContent, Root } from "mdast";
import { SKIP, visit } from "unist-util-visit";
import { protectText, unprotectPass, unprotectText } from "./protected-text.ts";

/** A formula as it was written, with the signs around it. */
export interface FormulaNode extends Literal {
  type: "formula";
  /** It stands in its line, whatever its signs say. */
  isInline?: boolean;
}

declare module "mdast" {
  interface PhrasingContentMap {
    formula: FormulaNode;
  }
  interface RootContentMap {
    formula: FormulaNode;
  }
}

const LINE_END = String.raw`\n(?![ \t>]*\n)`;
/** A backslash belongs to what follows it: "\\[2pt]" ends a row of a matrix and begins no formula. */
const FORMULA = [
  String.raw`\\\((?<inline>(?:[^\\\n]|\\[^()]|${LINE_END}){1,4000})\\\)`,
  String.raw`\\\[(?<display>(?:[^\\\n]|\\[^[\]]|${LINE_END}){1,4000})\\\]`,
  String.raw`(?<!\$)\$\$(?!\$)(?<dollars>(?:[^\\$\n]|\\.|${LINE_END}){1,4000})\$\$(?!\$)`,
  String.raw`(?<![\p{L}\d$])\$(?![\s$])(?<dollar>(?:[^\\$\n\x60]|\\.){1,4000})(?<!\s)\$(?![\p{L}\d$])`,
].join("|");
/** What only looks like a formula: it is consumed first. */
const CODE = [
  String.raw`^(?:[ \t>]|[-+*] |\d{1,9}[.)] )*(?<fence>\x60{3,}(?=[^\x60\n]*$)|~{3,})[^]*?(?:\n[ \t>]*\k<fence>[\x60~]*[ \t]*$|(?![^]))`,
  String.raw`(?<ticks>\x60+)(?!\x60)(?:[^\n]|${LINE_END})*?(?<!\x60)\k<ticks>(?!\x60)`,
  String.raw`\x60+`,
].join("|");
const SCAN = new RegExp(`${CODE}|${FORMULA}|${String.raw`\\[^]`}`, "gmu");
const FORMULA_HERE = new RegExp(FORMULA, "yu");

const MAY_HOLD_FORMULA = /\$|\\[([]/;
/** They stand for the first character of a formula; no writer uses them. */
const OPENINGS: Readonly<Record<string, string>> = { "\\": "\uFFF9", $: "\uFFFA" };
const OPENING = /[\uFFF9\uFFFA]/;

const COMMAND = /\\[a-z]/i;
const SIGN = /\\[a-z]|[=^]|_(?:\{|[\p{L}\d](?!\p{L}{2}))/iu;
const WORDS_IN_FORMULA = /\\(?:text\w*|mbox|mathrm|operatorname\*?)\s*\{[^{}]*\}|\\[a-z]+/gi;
const WORD = /\p{L}{2}/u;
const PROSE = /\p{L}{2,}[,;:]?\s+\p{L}{2,}/u;
const AMOUNT = /^\d[\d.,\s%+*/–-]*[km]?$/i;
const OTHER_SCRIPT = /(?![\p{Script=Latin}\p{Script=Greek}])\p{L}/u;

/** The text with its formulas in a form that a markdown parser leaves alone, with each character at its place. */
export function protectFormulas(text: string): string {
  if (!MAY_HOLD_FORMULA.test(text) || OPENING.test(text)) return text;
  return text.replace(SCAN, (match, ...details) => {
    const groups = details.at(-1) as Readonly<Record<string, string | undefined>>;
    return isFormula(groups) ? protectFormula(match, isInQuote(text, match, details.at(-3))) : match;
  });
}

/** Takes the formulas out of the texts of a tree, and gives back everything else as it was. */
export function formulaPass(tree: Root): void {
  visit(tree, "text", ({ value }, index, parent) => {
    if (!parent || index === undefined || !OPENING.test(value)) return;
    const pieces = cutFormulas(value);
    parent.children.splice(index, 1, ...pieces);
    return [SKIP, index + pieces.length];
  });
  unprotectPass(tree, unprotectFormulas);
}

export function unprotectFormulas(text: string): string {
  return unprotectText(text).replaceAll(OPENINGS["\\"]!, "\\").replaceAll(OPENINGS.$!, "$");
}

function cutFormulas(text: string): PhrasingContent[] {
  const source = unprotectFormulas(text);
  const pieces: PhrasingContent[] = [];
  let position = 0;
  for (const { index } of text.matchAll(new RegExp(OPENING, "g"))) {
    FORMULA_HERE.lastIndex = index;
    const [value] = FORMULA_HERE.exec(source) ?? [];
    if (value === undefined) continue;
    if (index > position) pieces.push({ type: "text", value: text.slice(position, index) });
    pieces.push({ type: "formula", value: value.replaceAll("\r", " ") });
    position = index + value.length;
  }
  if (position < text.length) pieces.push({ type: "text", value: text.slice(position) });
  return pieces;
}

/** Brackets may be escaped, and dollars may be money. */
function isFormula({
  inline,
  display,
  dollars,
  dollar,
}: Readonly<Record<string, string | undefined>>): boolean {
  const formula = inline ?? display ?? dollars ?? dollar;
  if (!formula?.trim()) return false;
  if (COMMAND.test(formula) && dollar === undefined) return true;
  const own = formula.replace(WORDS_IN_FORMULA, " ");
  if (inline !== undefined) return !PROSE.test(own);
  if (display !== undefined) {
    return !formula.includes("://") && (SIGN.test(formula) || (/^\s/.test(formula) && !WORD.test(own)));
  }
  if (dollars !== undefined) return SIGN.test(formula) || !WORD.test(own);
  if (PROSE.test(own) || AMOUNT.test(own) || OTHER_SCRIPT.test(own)) return false;
  // Programs write the names of variables so.
  if (formula.startsWith("{") && !COMMAND.test(formula)) return false;
  return SIGN.test(formula) || !WORD.test(own) || /^\p{Lu}{1,3}$/u.test(own);
}

function isInQuote(text: string, formula: string, offset: number): boolean {
  if (!formula.includes("\n")) return false;
  return /^[ \t]*>/.test(text.slice(text.lastIndexOf("\n", offset - 1) + 1, offset));
}

/** Line ends stay, with the quote marks behind them; white space before them would be a mark. */
function protectFormula(formula: string, isQuoted: boolean): string {
  const lines = formula.split("\n").map((line, index) => {
    const [prefix = ""] = (index > 0 && isQuoted && /^(?:[ \t]*>)+/.exec(line)) || [];
    const protectedLine = protectText(line.slice(prefix.length));
    return prefix + protectedLine.replace(/[ \t]+$/, (blanks) => protectText("\r").repeat(blanks.length));
  });
  return OPENINGS[formula[0]!] + lines.join("\n").slice(1);
}
