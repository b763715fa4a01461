import { useState } from "react";
import { CHART_COLORS } from "../charts/chart-colors.ts";
import { formatCount, formatShare } from "../formats/numbers.ts";
import { formatAgo } from "../formats/times.ts";
import { Segments } from "../primitives/segments.tsx";
import { SkeletonLines } from "../primitives/skeleton.tsx";
import { placeOfDatastore } from "../reading/place-of-block.ts";
import { hrefTo } from "../routing/route.ts";
import { kindOf } from "../sources/datasource-kinds.ts";
import { useKinds, useSources } from "./dashboard-queries.ts";
import { FittingList } from "./fitting-list.tsx";
import { MoreLink, TILE_ROW, Tile, TileNote } from "./tile.tsx";

interface Part {
  readonly key: number;
  readonly label: string;
  readonly count: number;
  readonly href: string;
  readonly note?: string;
}

type Grouping = "source" | "kind";

/** Of which sources, or kinds of sources, the vault consists. */
export function SourcesTile() {
  const [grouping, setGrouping] = useState<Grouping>("source");
  const sources = useSources().data;
  const kinds = useKinds().data;
  const hasKinds = (kinds?.items.length ?? 0) > 1;
  const parts = grouping === "kind" && hasKinds ? toKindParts(kinds!) : sources && toSourceParts(sources);
  return (
    <Tile
      title="Sources"
      aside={
        hasKinds ? (
          <Segments
            label="Group by"
            value={grouping}
            options={[
              { value: "source", label: "Source" },
              { value: "kind", label: "Kind" },
            ]}
            onChange={setGrouping}
          />
        ) : (
          <MoreLink to="/sources">All sources</MoreLink>
        )
      }
    >
      {parts ? <Parts parts={parts} /> : <SkeletonLines />}
    </Tile>
  );
}

function Parts({ parts }: { parts: readonly Part[] }) {
  const total = parts.reduce((sum, { count }) => sum + count, 0);
  if (parts.length === 0) return <TileNote>No sources yet.</TileNote>;
  return (
    <>
      <div
        aria-hidden
        className="mx-2 mt-1 mb-2 flex h-2 shrink-0 gap-px overflow-hidden rounded-full bg-surface-3"
      >
        {parts.map(({ key, count }, index) => (
          <span key={key} style={{ flexGrow: count, background: colorOf(index) }} />
        ))}
      </div>
      <FittingList items={parts} rowPx={48} keyOf={({ key }) => key}>
        {({ label, count, href, note }, index) => (
          <a href={href} className={TILE_ROW}>
            <span aria-hidden className="size-2 shrink-0 rounded-xs" style={{ background: colorOf(index) }} />
            <span className="min-w-0 flex-1">
              <span className="block truncate">{label}</span>
              {note && <span className="block truncate text-xs text-text-tertiary">{note}</span>}
            </span>
            <span className="text-right tabular-nums">
              {formatCount(count)}
              <span className="block text-xs text-text-tertiary">
                {total > 0 ? formatShare(count / total) : "empty"}
              </span>
            </span>
          </a>
        )}
      </FittingList>
    </>
  );
}

/** Small parts at the end can't be told apart by color. */
const colorOf = (index: number): string => CHART_COLORS[index] ?? "var(--surface-4)";

const toSourceParts = ({ items }: NonNullable<ReturnType<typeof useSources>["data"]>): Part[] =>
  items.map(({ datastoreId, datastoreName, blockCount, lastModified }) => ({
    key: datastoreId,
    label: datastoreName,
    count: blockCount,
    href: placeOfDatastore(datastoreId),
    note: blockCount > 0 ? `Latest from ${formatAgo(lastModified)}` : undefined,
  }));

const toKindParts = ({ items }: NonNullable<ReturnType<typeof useKinds>["data"]>): Part[] =>
  items.map(({ datasourceId, datasourceName, blockCount }) => ({
    key: datasourceId,
    label: kindOf(datasourceName).name,
    count: blockCount,
    href: hrefTo("/sources"),
  }));
