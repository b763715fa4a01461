import type { EvaluationReport } from "../../../../shared/imports/evaluation-report.ts";
import { countOf } from "../formats/numbers.ts";
import type { Finding } from "./finding.ts";

const MOST_SHOWN = 8;

/** What the importer had to say about its source, in its own words. */
export function describeImporterWarnings({ importerWarnings = [] }: EvaluationReport): readonly Finding[] {
  const shown = importerWarnings.slice(0, MOST_SHOWN).map(({ message, count }) => {
    const sentence = /[.!?]$/.test(message) ? message : `${message}.`;
    return count > 1 ? `${sentence} (${count} times)` : sentence;
  });
  const rest = importerWarnings.length - shown.length;
  const texts = rest > 0 ? [...shown, `${countOf(rest, "more thing")} of this kind.`] : shown;
  return texts.map((text) => ({ text, isFlaw: true }));
}
