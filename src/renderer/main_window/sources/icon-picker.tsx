/*
 * Shows the icon of a source as a button that opens the choices in a popover. A choice, or null
 * for the icon of the kind, runs through one mutation that closes the popover, calls `giveIcon`
 * and notifies if that fails.
 */
import { useMutation } from "@tanstack/react-query";
import { lazy, Suspense, useState } from "react";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { notify } from "../notifications/notify.ts";
import { Button } from "../primitives/button.tsx";
import { Popover } from "../primitives/popover.tsx";
import { Skeleton } from "../primitives/skeleton.tsx";
import { explainBriefly } from "../problems/explain-problem.ts";
import { useVault } from "../queries/vault-context.ts";
import { giveIcon } from "./change-source.ts";
import { kindOf } from "./datasource-kinds.ts";
import { DatastoreIcon } from "./datastore-icon.tsx";

/**
 * Loaded only when first rendered, so the icon lists don't weigh on the start; the skeleton fills
 * the gap.
 */
const IconChoices = lazy(() => import("./icon-choices.tsx"));

/** The source's icon, which opens all others to choose from. */
export function IconPicker({ datastore }: { datastore: UiDatastore }) {
  const vault = useVault();
  const [isOpen, setOpen] = useState(false);
  const choosing = useMutation({
    mutationFn: (icon: string | null) => giveIcon(vault.id, datastore, icon),
    // Runs before the request, so the popover closes without waiting for the answer.
    onMutate: () => setOpen(false),
    onError: (error) => notify("error", `The icon was not changed. ${explainBriefly(error)}`),
  });
  // While the change is under way the new icon is shown already; after a failure the stored one is
  // back by itself. The choice is made by `isPending` and not by `??`, because null is a real
  // choice here: it must show the icon of the kind and hide the footer at once.
  const icon = choosing.isPending ? choosing.variables : datastore.metadata?.icon;
  return (
    <Popover
      flush
      align="start"
      label="Choose an icon"
      open={isOpen}
      onOpenChange={setOpen}
      trigger={
        <button
          type="button"
          aria-label="Change the icon"
          title="Change the icon"
          className="flex size-8 shrink-0 items-center justify-center rounded-md bg-surface-2 text-text-secondary transition-colors hover:bg-surface-3 hover:text-text-primary focus-visible:-outline-offset-2"
        >
          <DatastoreIcon datastore={{ ...datastore, metadata: { icon } }} className="size-4.5!" />
        </button>
      }
    >
      <Suspense fallback={<Skeleton className="m-3 h-72 w-74" />}>
        <IconChoices chosen={icon} onChoose={choosing.mutate} />
      </Suspense>
      {typeof icon === "string" && (
        <footer className="border-t border-border-subtle p-2">
          <Button kind="quiet" size="small" onClick={() => choosing.mutate(null)}>
            Use the icon of {kindOf(datastore.datasourceName).name}
          </Button>
        </footer>
      )}
    </Popover>
  );
}
