import { useEvaluation } from "./evaluation-context.ts";
import { SourceReport } from "./source-report.tsx";

/** What the entries of a source are in the vault, where nothing else is of that type. */
const ENTRY_TYPES: Readonly<Record<string, readonly string[]>> = {
  "vcf-contacts": ["Contact"],
  "apple-contacts-archive": ["Contact"],
  "chromium-bookmarks": ["Bookmark"],
  raindrop: ["Bookmark"],
  "ics-calendar": ["Event"],
};

/** What can be said of every import, for the sources of which nothing more is known. */
export default function GeneralEvalWidgets() {
  const types = ENTRY_TYPES[useEvaluation().report.datasourceName] ?? [];
  return <SourceReport arrived={types.map((type) => `blocksByEntityType.${type}`)} />;
}
