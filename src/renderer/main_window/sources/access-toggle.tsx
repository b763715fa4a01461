/*
 * Shows in a table cell whether the assistant may read one source, and changes it on a click. The
 * answer comes from the cached sets of what is closed; changeAccess alters those same sets, so the
 * cell needs no state of its own.
 */
import { Eye, EyeOff } from "lucide-react";
import { explainFixedAccess } from "../../../../shared/augmentation/derived-sources.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { cx } from "../primitives/cx.ts";
import { Skeleton } from "../primitives/skeleton.tsx";
import { Tooltip } from "../primitives/tooltip.tsx";
import { changeAccess, mayAssistantRead, useClosedToAssistant } from "./ai-access.ts";
import { kindOf } from "./datasource-kinds.ts";

/** Whether the assistant may read a source, in a table's cell. */
export function AccessToggle({ datastore }: { datastore: UiDatastore }) {
  const closed = useClosedToAssistant();
  // Either icon would claim something that isn't known until the sets are read.
  if (!closed) return <Skeleton className="h-4 w-16" />;
  const mayRead = mayAssistantRead(datastore, closed);
  const Icon = mayRead ? Eye : EyeOff;
  const kind = kindOf(datastore.datasourceName).name;
  // The kind is looked at first, since opening one source has no effect while its kind is closed.
  // Otherwise the question is about the opposite of the present state, the one that a click would
  // set.
  const obstacle = closed.kinds.has(datastore.datasourceId)
    ? `All ${kind} sources are kept from the assistant`
    : explainFixedAccess(datastore, mayRead ? "denied" : "allowed");
  const offer = mayRead ? "Keep it from the assistant" : "Let the assistant read it";
  // With an obstacle the button is only marked as disabled, so the tooltip can still give the
  // reason; the click then stops at the obstacle and changes nothing.
  return (
    <Tooltip text={obstacle ?? offer}>
      <button
        type="button"
        tabIndex={-1}
        aria-label={`The assistant may read “${datastore.name}”`}
        aria-pressed={mayRead}
        aria-disabled={obstacle !== undefined}
        onClick={() => obstacle ?? changeAccess({ of: "sources", ids: [datastore._id], mayRead: !mayRead })}
        className={cx(
          "relative -ml-2 inline-flex h-7 items-center gap-1.5 rounded-md px-2 whitespace-nowrap",
          obstacle ? "opacity-60" : "hover:bg-surface-3/70",
          mayRead ? "text-text-tertiary" : "text-text-primary",
        )}
      >
        <Icon aria-hidden className="size-4 shrink-0" />
        {mayRead ? "Can read" : "Kept out"}
      </button>
    </Tooltip>
  );
}
