import { Search, X } from "lucide-react";
import { countOf } from "../../formats/numbers.ts";
import { IconButton } from "../../primitives/icon-button.tsx";
import { Progress } from "../../primitives/progress.tsx";
import { type LatestScan, useStopScan } from "./use-scan.ts";

const NAME = "Search for sources";

/** A search that runs, as one of the tasks. */
export function SearchRow({ scan: { scanId, foundCount } }: { readonly scan: LatestScan }) {
  const stop = useStopScan();
  return (
    <li aria-label={NAME} className="flex gap-3 px-2 py-2">
      <Search aria-hidden className="mt-1.5 size-4 shrink-0 text-text-tertiary" />
      <div className="min-w-0 flex-1">
        <div className="flex min-h-7 items-center gap-2">
          <span className="font-medium">{NAME}</span>
          <span className="text-text-secondary">{countOf(foundCount, "source")} so far</span>
        </div>
        <Progress label={NAME} className="mt-1.5 mb-1" />
      </div>
      <IconButton
        icon={X}
        label={`Stop “${NAME}”`}
        disabled={stop.isPending || stop.isSuccess}
        onClick={() => stop.mutate({ scanId })}
      />
    </li>
  );
}
