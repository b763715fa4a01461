import { useQuery } from "@tanstack/react-query";
import { V2TestIpcChannel } from "../../../../shared/channels/import.ts";
import type { SourceInventoryReport } from "../../../../shared/imports/source-inventory.ts";
import { ask } from "../bridge/ask.ts";
import { formatCount } from "../formats/numbers.ts";
import { Skeleton } from "../primitives/skeleton.tsx";
import type { FoundExport } from "./recognise-export.ts";

/** How much an import would bring. It may be started before that is known. */
export function ExportInventory({ found: { path, files, updatedAt } }: { found: FoundExport }) {
  const paths = files?.map((file) => file.path) ?? [path];
  const { data: report, isPending } = useQuery({
    queryKey: ["export-inventory", ...paths, updatedAt],
    queryFn: () => ask<SourceInventoryReport>(V2TestIpcChannel.EVERNOTE_SCAN_SOURCE_INVENTORY, { paths }),
    retry: false,
  });
  if (isPending) return <Skeleton className="h-5 w-3/5" />;
  if (!report) return null;
  return (
    <p className="text-text-secondary">
      {report.summary}
      {report.status === "partial" && ` ${describePart(report)}`}
    </p>
  );
}

function describePart({ counts }: SourceInventoryReport): string {
  const parts = counts.map(({ count, label }) => `${formatCount(count)} ${label.toLowerCase()}`);
  return `That part has ${new Intl.ListFormat("en").format(parts)}.`;
}
