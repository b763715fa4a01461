/*
 * Counts what a chosen export holds and shows the tally as one line of text. The paths go to a
 * scan over the bridge, a skeleton stands in while the answer is pending, and the report is then
 * worded by describeCounts. A scan that fails leaves the paragraph empty, which its class hides.
 */
import { useQuery } from "@tanstack/react-query";
import { V2TestIpcChannel } from "../../../../shared/channels/import.ts";
import type { SourceInventoryReport } from "../../../../shared/imports/source-inventory.ts";
import { ask } from "../bridge/ask.ts";
import { countOf } from "../formats/numbers.ts";
import { Skeleton } from "../primitives/skeleton.tsx";
import type { FoundExport } from "./recognise-export.ts";

/** How much an import would bring. It may be started before that is known. */
export function ExportInventory({ found: { path, files, updatedAt } }: { found: FoundExport }) {
  const paths = files?.map((file) => file.path) ?? [path];
  // updatedAt is part of the key, so an export that has changed is counted anew instead of
  // answered from the cache.
  const { data: report, isPending } = useQuery({
    queryKey: ["export-inventory", ...paths, updatedAt],
    queryFn: () => ask<SourceInventoryReport>(V2TestIpcChannel.EVERNOTE_SCAN_SOURCE_INVENTORY, { paths }),
    retry: false,
  });
  if (isPending) return <Skeleton className="h-5 w-3/5" />;
  return <p className="text-text-secondary empty:hidden">{report && describeCounts(report)}</p>;
}

/** "3 notes and 1 attachment". Nothing where none were counted. */
function describeCounts({ counts, status }: SourceInventoryReport): string {
  const found = counts.flatMap(({ count, label }) => {
    const many = label.toLowerCase();
    return count > 0 ? [countOf(count, many.replace(/s$/, ""), many)] : [];
  });
  // A partial report without counts must stay empty, or "At least " would stand alone and the
  // paragraph would show.
  const isPart = status === "partial" && found.length > 0;
  return `${isPart ? "At least " : ""}${new Intl.ListFormat("en").format(found)}`;
}
