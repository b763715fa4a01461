/*
 * Shows four figures about the vault, each a link to the list behind it. They come from four
 * separate queries, so one figure can be there while another still shows its skeleton. The kinds
 * of source only shape the wording: they decide what entries are called and what stands below the
 * number of sources.
 */
import { countOf, formatCount } from "../formats/numbers.ts";
import { Skeleton } from "../primitives/skeleton.tsx";
import { hrefTo } from "../routing/route.ts";
import { kindOf } from "../sources/datasource-kinds.ts";
import { useDashboardStats, useKinds, useLatestEntries, useSources } from "./dashboard-queries.ts";

/** What the vault holds, in numbers. Each leads to what it counts. */
export function GlanceTile() {
  const { data: stats } = useDashboardStats();
  const { data: sources } = useSources();
  const { data: entries } = useLatestEntries();
  const { data: kinds } = useKinds();
  // Kinds without blocks don't count. `kind` is undefined while the kinds load and when none has
  // blocks, in spite of its type.
  const [kind, ...otherKinds] = (kinds?.items ?? []).filter(({ blockCount }) => blockCount > 0);
  // A vault with one kind of source uses that kind's own words for its entries. With several
  // kinds, or none known yet, the general words serve.
  const [one, many] =
    kind && otherKinds.length === 0 ? kindOf(kind.datasourceName).entry : ["entry", "entries"];
  // The first kind was split off, hence the + 1: one kind and two others give "3 kinds". A single
  // kind is named instead.
  const kindNote =
    kind && (otherKinds.length === 0 ? kindOf(kind.datasourceName).name : `${otherKinds.length + 1} kinds`);
  return (
    <section
      aria-label="At a glance"
      className="grid h-full grid-cols-2 content-center gap-x-2 gap-y-3 rounded-xl border border-border-subtle bg-surface-0 px-4 py-3 @md:grid-cols-4 @2xl:gap-x-4 dark:bg-surface-1"
    >
      <Figure
        label="Blocks"
        value={stats?.totalBlocks}
        href={hrefTo("/browse")}
        note={entries && `in ${countOf(entries.totalCount, one, many)}`}
      />
      <Figure label="Sources" value={sources?.items.length} href={hrefTo("/sources")} note={kindNote} />
      <Figure
        label="Added today"
        value={stats?.blocksAddedToday}
        href={hrefTo("/activity", { since: 1, kind: "import" })}
        note="by imports"
      />
      <Figure
        label="Changed today"
        value={stats?.blocksChangedToday}
        href={hrefTo("/activity", { since: 1, kind: "update" })}
        note="by updates"
      />
    </section>
  );
}

interface FigureProps {
  readonly label: string;
  /**
   * Undefined shows a skeleton; 0 is a real figure and is shown as such.
   */
  readonly value: number | undefined;
  readonly href: string;
  /**
   * Undefined leaves a no-break space, so that the figure keeps its height when the note comes.
   * Narrow tiles hide the note altogether.
   */
  readonly note: string | undefined;
}

const Figure = ({ label, value, href, note }: FigureProps) => (
  <a href={href} className="group min-w-0 rounded-md px-2 py-0.5">
    <span className="block truncate text-xs text-text-tertiary">{label}</span>
    {value === undefined ? (
      <Skeleton className="my-1 h-6 w-20" />
    ) : (
      <span className="block text-xl font-semibold tracking-tight tabular-nums @2xl:text-2xl group-hover:text-text-link">
        {formatCount(value)}
      </span>
    )}
    <span className="hidden truncate text-xs text-text-tertiary @2xl:block">{note ?? "\u00a0"}</span>
  </a>
);
