/*
 * Shows one package as a list item whose form follows its status. While the package is queued or
 * running, the row has a progress bar and a stop button; afterwards it has its age and a menu.
 * Only a package that succeeded gets a link to its own screen. The row keeps no status of its own:
 * stopping sends a request, and the look changes when the parent passes a newer summary.
 */
import { useMutation } from "@tanstack/react-query";
import { Ellipsis, Package, X } from "lucide-react";
import type {
  CanceledContextPackage,
  ContextPackageSummary,
} from "../../../../shared/context-packages/package-results.ts";
import { countOf } from "../formats/numbers.ts";
import { formatAgo } from "../formats/times.ts";
import { notify } from "../notifications/notify.ts";
import { Badge } from "../primitives/badge.tsx";
import { IconButton } from "../primitives/icon-button.tsx";
import { Menu } from "../primitives/menu.tsx";
import { Progress } from "../primitives/progress.tsx";
import { explainBriefly } from "../problems/explain-problem.ts";
import { hrefTo } from "../routing/route.ts";
import { PACKAGE_BUDGET } from "./package-budget.ts";
import { packageMenu } from "./package-tasks.ts";
import { askForPackages, isAtWork, nameOf } from "./packages.ts";

/** One package: what it holds, or how far it is. */
export function PackageRow({ summary }: { readonly summary: ContextPackageSummary }) {
  const { jobId, vaultId, status, progressPercent, sourceAccounting, createdAt } = summary;
  const name = nameOf(summary);
  // Success needs no handler here, because the row is drawn from `summary`, and usePackages asks
  // for the list again every second while a package is at work.
  const stopping = useMutation({
    // A refusal makes askForPackages throw, so `onError` tells of refused requests as well as of
    // failed ones.
    mutationFn: () => askForPackages<CanceledContextPackage>("cancel", { vaultId, jobId }),
    onError: (error) => notify("error", `It could not be stopped. ${explainBriefly(error)}`),
  });
  // The count goes no higher than `maxSources`: if that were 200, then 230 included sources would
  // count as 200. Without `sourceAccounting` the value is falsy, and the `filter(Boolean)` below
  // leaves it out together with its separator.
  const count =
    sourceAccounting && countOf(Math.min(sourceAccounting.included, PACKAGE_BUDGET.maxSources), "passage");
  // The link's `after:inset-0` stretches over the whole item, which is why the item is `relative`.
  // The buttons need `relative` too: they come later in the markup and so lie above that layer,
  // otherwise a click on them would open the package.
  return (
    <li
      aria-label={name}
      className="relative flex items-start gap-3 rounded-lg px-3 py-2.5 hover:bg-surface-1"
    >
      <Package aria-hidden className="mt-0.5 size-4 shrink-0 text-text-tertiary" />
      <div className="min-w-0 flex-1">
        <div className="flex items-center gap-2">
          {status === "succeeded" ? (
            <a
              href={hrefTo(`/packages/${jobId}`)}
              className="truncate rounded font-medium after:absolute after:inset-0"
            >
              {name}
            </a>
          ) : (
            <span className="truncate font-medium">{name}</span>
          )}
          {status === "failed" && <Badge tone="danger">Failed</Badge>}
          {status === "canceled" && <Badge>Stopped</Badge>}
        </div>
        {isAtWork(summary) ? (
          <Progress label={name} value={progressPercent} className="mt-2 mb-1" />
        ) : (
          <p className="mt-0.5 text-xs text-text-tertiary">
            {[status === "succeeded" && count, formatAgo(Date.parse(createdAt))].filter(Boolean).join(" · ")}
          </p>
        )}
        {status === "failed" && summary.error && <p className="text-text-secondary">{summary.error}</p>}
      </div>
      {isAtWork(summary) ? (
        <IconButton
          icon={X}
          label={`Stop “${name}”`}
          onClick={() => stopping.mutate()}
          className="relative"
        />
      ) : (
        <Menu groups={packageMenu(summary)}>
          <IconButton icon={Ellipsis} label={`More for ${name}`} className="relative" />
        </Menu>
      )}
    </li>
  );
}
