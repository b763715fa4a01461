import type { ImporterWarning } from "../../../../shared/imports/evaluation-report.ts";
import { listNames } from "../formats/list-names.ts";
import { countOf } from "../formats/numbers.ts";
import { explainImporterWarning, findDocumentTrouble } from "./explain-importer-warning.ts";
import type { Finding } from "./finding.ts";

const MOST_SHOWN = 8;
const MOST_NAMED = 50;

/** What the importer had to say about its source. Documents with the same trouble are named together. */
export function describeImporterWarnings({
  importerWarnings = [],
}: {
  readonly importerWarnings?: readonly ImporterWarning[] | undefined;
}): readonly Finding[] {
  const documents = importerWarnings.map(findDocumentTrouble).filter((found) => found !== undefined);
  const troubles = [...Map.groupBy(documents, ({ trouble }) => trouble)].map(([trouble, found]) => {
    const { one, many, remedy } = trouble;
    const names = listNames(
      found.map(({ name }) => name),
      MOST_NAMED,
    );
    return { text: `${names} ${found.length === 1 ? one : many}. ${remedy}`.trim(), isFlaw: true };
  });
  const others = importerWarnings.filter((warning) => !findDocumentTrouble(warning));
  const findings = [...troubles, ...others.flatMap(explainImporterWarning)];
  const rest = findings.length - MOST_SHOWN;
  if (rest <= 0) return findings;
  return [
    ...findings.slice(0, MOST_SHOWN),
    { text: `${countOf(rest, "more thing")} of this kind.`, isFlaw: true },
  ];
}
