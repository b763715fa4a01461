import { useQuery } from "@tanstack/react-query";
import { V2TestIpcChannel } from "../../../../shared/channels/import.ts";
import type { ExportCounts, RecognitionRequest } from "../../../../shared/imports/recognition.ts";
import { ask } from "../bridge/ask.ts";
import { countOf } from "../formats/numbers.ts";
import { Skeleton } from "../primitives/skeleton.tsx";
import type { FoundExport } from "./recognise-export.ts";

interface CountedExportProps {
  readonly kind: string;
  readonly found: FoundExport;
}

/** How much an import would bring. It may be started before that is known. */
export function CountedExport({ kind, found: { path, files, updatedAt } }: CountedExportProps) {
  const request: RecognitionRequest = { kind, paths: files?.map((file) => file.path) ?? [path] };
  const { data, isPending } = useQuery({
    queryKey: ["export-counts", request, updatedAt],
    queryFn: () => ask(V2TestIpcChannel.COUNT_EXPORT, request),
    retry: false,
  });
  if (isPending) return <Skeleton className="h-5 w-3/5" />;
  return <p className="text-text-secondary empty:hidden">{data && describeCounts(data)}</p>;
}

/** "3 notes and 1 attachment". Nothing where none were counted. */
function describeCounts({ counts, isPart }: ExportCounts): string {
  const found = counts.flatMap(({ count, unit }) => (count > 0 ? [countOf(count, ...unit)] : []));
  return `${isPart && found.length > 0 ? "At least " : ""}${new Intl.ListFormat("en").format(found)}`;
}
