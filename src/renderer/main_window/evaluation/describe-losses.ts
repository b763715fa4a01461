/*
 * Puts the issues of a fidelity check into sentences. The issues of all dimensions are thrown
 * together and sorted by severity, and then each is described on its own: by its dimension if it
 * names a record, or else by the kind of element that its description says was lost. Issues that
 * fit neither way are left out.
 */
import {
  type DimensionId,
  type DimensionMap,
  FIDELITY_ISSUE_SEVERITIES,
  type FidelityIssue,
} from "../../../../shared/fidelity/dimension-result.ts";
import { listNames } from "../formats/list-names.ts";
import { countOf, formatCount } from "../formats/numbers.ts";

/**
 * Gets the name of the record already in quotes. Undefined means that there is nothing to tell.
 */
type Describe = (issue: FidelityIssue, record: string) => string | undefined;

/** What differs in one record of the source. */
const OF_RECORDS: Partial<Record<DimensionId, Describe>> = {
  recordMatching: ({ expected }, record) => (expected ? `${record} is not in the vault.` : undefined),
  // The direction can be read only from the description: whatever doesn't start with "Text loss"
  // is taken as extra text.
  textPreservation: ({ description }, record) =>
    description.startsWith("Text loss")
      ? `Some text of ${record} is missing.`
      : `${record} has more text than in the source.`,
  // A number means that there is a date, but a different one. Anything else means that there is
  // none.
  timestamps: ({ actual }, record) =>
    typeof actual === "number"
      ? `${record} has another date than in the source.`
      : `${record} has lost its date.`,
  tags: ({ expected, actual }, record) => {
    // Only lost tags matter: with a and b expected and b and c present, a is named and c is passed
    // over.
    const missing = textsIn(expected).filter((tag) => !textsIn(actual).includes(tag));
    if (missing.length === 0) return undefined;
    return `${record} has lost the ${missing.length === 1 ? "tag" : "tags"} ${listNames(missing)}.`;
  },
  resourceExtraction: ({ expected, actual }, record) =>
    `${record} shows ${formatCount(Number(actual))} of ${countOf(Number(expected), "picture or other file", "pictures and other files")}.`,
  // Tells the difference, not the two counts: 5 expected and 3 present make 2 lost details.
  attributes: ({ expected, actual }, record) =>
    `${record} has lost ${countOf(Number(expected) - Number(actual), "detail")}, such as who wrote it.`,
};

/**
 * Names for elements whose own words would not do. Others are named by toWords.
 */
const ELEMENTS: Readonly<Record<string, string>> = {
  image: "Pictures",
  media_ref: "Pictures and other files",
  hyperlink: "Links",
  checkbox: "Tasks",
  ordered_list: "Numbered lists",
  unordered_list: "Lists",
  code_block: "Blocks of code",
};

/** What of a source is missing, or not as it was there, the gravest first. */
export function describeLosses(dimensions: DimensionMap): readonly string[] {
  // The sort is stable, so issues of the same severity stay in the order of their dimensions.
  const issues = Object.values(dimensions)
    .flatMap((dimension) => dimension.issues)
    .toSorted((one, other) => rankOf(one) - rankOf(other));
  return issues.flatMap((issue) => describeLoss(issue) ?? []);
}

function describeLoss(issue: FidelityIssue): string | undefined {
  const { dimension, record, description, expected, actual } = issue;
  // A record settles the matter: if its dimension has no entry in the table, the issue is dropped
  // and its description is not looked at.
  if (record) return OF_RECORDS[dimension as DimensionId]?.(issue, `“${record}”`);
  // Depends on the exact wording of the description, which holds the element's type in quotes.
  const element = /^Element "(.+)" lost/.exec(description)?.[1];
  if (!element) return undefined;
  return describePart(ELEMENTS[element] ?? toWords(element), Number(actual), Number(expected));
}

export const describePart = (name: string, inVault: number, inSource: number): string =>
  `${name}: ${formatCount(inVault)} of ${formatCount(inSource)} are in the vault.`;

/**
 * The place in the shared list of severities is the rank, so the order of that list decides what
 * comes first.
 */
const rankOf = ({ severity }: FidelityIssue): number => FIDELITY_ISSUE_SEVERITIES.indexOf(severity);

/**
 * Values of unknown shape become a list of texts. Anything but an array counts as empty, so if the
 * actual tags are absent, all expected ones are lost.
 */
const textsIn = (value: unknown): readonly string[] =>
  Array.isArray(value) ? value.filter((text) => typeof text === "string") : [];

/** "heading_1" is a heading, whatever its level. */
function toWords(element: string): string {
  // Takes off one digit at the end, then makes a plural by adding an s: "heading_1" becomes
  // "Headings", "table_row" becomes "Table rows". An element with another plural needs an entry in
  // ELEMENTS.
  const words = element.replace(/_\d$/, "").replaceAll("_", " ");
  return `${words.charAt(0).toUpperCase()}${words.slice(1)}s`;
}
