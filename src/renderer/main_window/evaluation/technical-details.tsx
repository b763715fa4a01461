/*
 * Gathers the inner figures of an import into a folded list of facts. Most come from parts of the
 * report that may be absent; the format alone is read from what the importer counted. Each part is
 * checked before its figures are formatted, so a report that lacks one still gives the other
 * facts.
 */
import { formatBytes } from "../../../../shared/format-bytes.ts";
import { countOf, formatCount } from "../formats/numbers.ts";
import { useEvaluation } from "./evaluation-context.ts";
import { type Fact, Facts } from "./facts.tsx";

/** For those who want to know how the import went inside. Folded until it is asked for. */
export function TechnicalDetails() {
  const { report, found } = useEvaluation();
  const { contentProfile: content, sourceCoverage: source, fidelity, resourceDiff, timing } = report;
  // Depth counts from zero, so a deepest level of 3 makes 4 levels. A format with a family but no
  // version is trimmed to the family alone, as `join` turns undefined into nothing. `list` puts
  // the largest first, also for the steps: parse 40 and write 120 read "write 120 ms, parse 40
  // ms", which is not the order in which they ran.
  const facts: readonly Fact[] = [
    ["Read", source && `${countOf(source.filesProcessed, "file")}, ${formatBytes(source.totalBytes)}`],
    ["Format", [found.text("sourceSchema.family"), found.text("sourceSchema.version")].join(" ").trim()],
    ["Blocks", content && formatCount(content.totalBlocks)],
    ["Kinds of blocks", content && list(content.blocksByEntityType)],
    ["Levels", content && formatCount(content.hierarchyDepth.max + 1)],
    ["Text", content && countOf(content.contentLength.total, "character")],
    ["Longest block", content && countOf(content.contentLength.max, "character")],
    ["Empty blocks", fidelity && formatCount(fidelity.emptyBlocks)],
    ["Duplicates left out", fidelity && formatCount(fidelity.duplicateResolution.resolved)],
    ["Warnings", fidelity && formatCount(fidelity.warningCount)],
    ["Files", source && list(source.resourceTypeBreakdown)],
    ["Written for files", resourceDiff?.bytesWrittenFresh && formatBytes(resourceDiff.bytesWrittenFresh)],
    ["Steps", timing && list(timing.stages, "\u00a0ms")],
    ...report.collectionWarnings.map(({ section, message }): Fact => [`Not known: ${section}`, message]),
  ];
  return (
    <details>
      <summary className="w-fit cursor-pointer rounded text-text-secondary hover:text-text-primary">
        Technical details
      </summary>
      <div className="mt-4">
        <Facts facts={facts} />
      </div>
    </details>
  );
}

/** "Turn 254, Conversation 20". */
const list = (counts: Readonly<Record<string, number>>, unit = ""): string =>
  Object.entries(counts)
    .toSorted(([, one], [, other]) => other - one)
    .map(([name, count]) => `${name}\u00a0${formatCount(count)}${unit}`)
    .join(", ");
