import { useEvaluation } from "./evaluation-context.ts";
import { SourceReport } from "./source-report.tsx";

/** What the entries of a source are in the vault, where nothing else is of that type. */
const ENTRY_TYPES: Readonly<Record<string, string>> = {
  ...{ "vcf-contacts": "Contact", "apple-contacts-archive": "Contact", "ics-calendar": "Event" },
  ...{ "chromium-bookmarks": "Bookmark", raindrop: "Bookmark" },
};

/** What can be said of every import, for the sources of which nothing more is known. */
export default function GeneralEvalWidgets() {
  const type = ENTRY_TYPES[useEvaluation().report.datasourceName];
  return <SourceReport {...(type && { arrived: `blocksByEntityType.${type}` })} />;
}
