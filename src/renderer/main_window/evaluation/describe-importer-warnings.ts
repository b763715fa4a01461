/*
 * Turns the warnings of an importer into a short list of findings. Warnings about documents are
 * grouped by their trouble and come first. The others follow, with failed entries joined into one
 * before each is explained. Only then is the list cut, so that joined warnings take up a single
 * place.
 */
import type { ImporterWarning } from "../../../../shared/imports/evaluation-report.ts";
import { listNames } from "../formats/list-names.ts";
import { countOf } from "../formats/numbers.ts";
import { explainImporterWarning, findDocumentTrouble } from "./explain-importer-warning.ts";
import type { Finding } from "./finding.ts";

/**
 * With 10 findings, 8 are shown, and a ninth line counts the other 2.
 */
const MOST_SHOWN = 8;
const MOST_NAMED = 50;

/**
 * Has to match the wording of the importers' messages. The name may contain quote marks or line
 * breaks, as the match is greedy and the dot takes in newlines.
 */
const FAILED_ENTRY = /^The [^“]+“(.+)” could not be imported\.$/s;

/** What the importer had to say about its source. Documents with the same trouble are named together. */
export function describeImporterWarnings({
  importerWarnings = [],
}: {
  readonly importerWarnings?: readonly ImporterWarning[] | undefined;
}): readonly Finding[] {
  const documents = importerWarnings.map(findDocumentTrouble).filter((found) => found !== undefined);
  // Map.groupBy compares objects by identity, so documents are joined only if findDocumentTrouble
  // returns the very same trouble object for them.
  const troubles = [...Map.groupBy(documents, ({ trouble }) => trouble)].map(([trouble, found]) => {
    const { one, many, remedy } = trouble;
    const names = listNames(
      found.map(({ name }) => name),
      MOST_NAMED,
    );
    return { text: `${names} ${found.length === 1 ? one : many}. ${remedy}`.trim(), isFlaw: true };
  });
  // The exact rest of the documents above, so no warning is told twice.
  const others = importerWarnings.filter((warning) => !findDocumentTrouble(warning));
  const findings = [...troubles, ...joinFailedEntries(others).flatMap(explainImporterWarning)];
  const rest = findings.length - MOST_SHOWN;
  if (rest <= 0) return findings;
  return [
    ...findings.slice(0, MOST_SHOWN),
    { text: `${countOf(rest, "more thing")} of this kind.`, isFlaw: true },
  ];
}

/** Where several entries failed, one sentence has room for all of their names. */
function joinFailedEntries(warnings: readonly ImporterWarning[]): readonly ImporterWarning[] {
  const failed = warnings.filter(({ message }) => FAILED_ENTRY.test(message));
  // One failure alone needs no joining, and its message names the kind of entry, which the joined
  // one leaves out.
  if (failed.length < 2) return warnings;
  const names = failed.map(({ message }) => FAILED_ENTRY.exec(message)![1]!);
  // The limit is the number of names itself, so none is cut off.
  const message = `${listNames(names, names.length)} could not be imported.`;
  // The joined warning takes its other fields, such as the code, from the first failure, and moves
  // ahead of the remaining warnings.
  return [{ ...failed[0]!, message, count: 1 }, ...warnings.filter((warning) => !failed.includes(warning))];
}
