/*
 * Shows the tags found by the latest report on a source as links, each to a search for that tag
 * within the source. The tag is put in quotes in the search, and quotes inside it become spaces,
 * so that they can't end the phrase early.
 */
import { useMemo, useState } from "react";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { SourceAnalysis } from "../evaluation/source-analysis.ts";
import { useLatestReport } from "../evaluation/use-evaluation-report.ts";
import { formatCount } from "../formats/numbers.ts";
import { Button } from "../primitives/button.tsx";
import { Section } from "../primitives/section.tsx";
import { hrefTo } from "../routing/route.ts";

/** What fits without pushing the rest of the page away. */
const SHOWN_AT_FIRST = 40;

/** The tags of the notes, the most frequent first. Each leads to its notes. */
export default function EvernoteTagsTab({ datastore }: { readonly datastore: UiDatastore }) {
  const { data: report } = useLatestReport(datastore.guid);
  // Counted anew only when another report arrives, not when the list is expanded. Without a report
  // the list is empty.
  const tags = useMemo(() => (report ? new SourceAnalysis(report).tally("tags.notesByTag") : []), [report]);
  const [isAll, setAll] = useState(false);
  // Hides the whole section, also while the report is still loading.
  if (tags.length === 0) return null;
  // With 41 tags, 40 are shown and a button offers the rest. With 12, the slice holds all of them
  // and no button appears.
  const shown = isAll ? tags : tags.slice(0, SHOWN_AT_FIRST);
  return (
    <Section title="Tags" note={formatCount(tags.length)}>
      <ul className="flex flex-wrap gap-2">
        {shown.map(([tag, count]) => (
          <li key={tag} className="max-w-full">
            <a
              href={hrefTo("/search", { q: `"${tag.replaceAll('"', " ")}"`, source: datastore._id })}
              className="flex gap-1.5 rounded-md bg-surface-2 px-2 py-1 hover:bg-surface-3"
            >
              <span dir="auto" className="truncate">
                {tag}
              </span>
              <span className="text-text-tertiary tabular-nums">{formatCount(count)}</span>
            </a>
          </li>
        ))}
      </ul>
      {shown.length < tags.length && (
        <Button className="mt-3" onClick={() => setAll(true)}>
          Show all
        </Button>
      )}
    </Section>
  );
}
