/*
 * Shows the package dialogs when their stores ask for them, and notifies the user when a package
 * has ended. Other code opens a dialog by setting `packageRequest` or `packageToDelete`, and it
 * stays until that store holds null again. The pushed event carries no title, so `tellEnd` reads
 * the summary before it can name the package.
 */
import { Suspense } from "react";
import { ContextPackageEvents } from "../../../../shared/channels/context-packages.ts";
import type { FoundContextPackage } from "../../../../shared/context-packages/package-results.ts";
import { useStore } from "../bridge/store.ts";
import { type PushedEvent, usePushed } from "../bridge/use-pushed.ts";
import { writeLog } from "../bridge/write-log.ts";
import { notify } from "../notifications/notify.ts";
import { lazySoon } from "../primitives/lazy-part.ts";
import { goTo } from "../routing/route.ts";
import { packageRequest } from "./package-request.ts";
import { packageToDelete } from "./package-tasks.ts";
import { askForPackages, nameOf } from "./packages.ts";

/**
 * Both dialogs are imported dynamically. Their Suspense has no fallback, so nothing is drawn until
 * the code has arrived.
 */
const PackageDialog = lazySoon(() => import("./package-dialog.tsx"));
const DeletePackageDialog = lazySoon(() => import("./delete-package-dialog.tsx"));

interface JobEnd {
  readonly vaultId: string;
  readonly jobId: string;
  readonly status: "succeeded" | "failed" | "canceled";
}

/** The dialogs about packages, and the word that one is ready, wherever one is. */
export function PackageWatch() {
  // A boolean is enough, as PackageDialog gets no props; the other dialog is handed its summary.
  const isPreparing = useStore(packageRequest) !== null;
  const doomed = useStore(packageToDelete);
  usePushed<PushedEvent<JobEnd>>(ContextPackageEvents.JOB_FINALIZED, ({ data }) => {
    // The handler doesn't wait for `tellEnd`, so a lookup that fails is logged here instead of
    // becoming an unhandled rejection.
    tellEnd(data).catch((error: unknown) =>
      writeLog("warn", "The end of a package could not be told", { error }),
    );
  });
  return (
    <>
      {isPreparing && (
        <Suspense>
          <PackageDialog />
        </Suspense>
      )}
      {doomed && (
        <Suspense>
          <DeletePackageDialog summary={doomed} />
        </Suspense>
      )}
    </>
  );
}

async function tellEnd({ vaultId, jobId, status }: JobEnd): Promise<void> {
  // A canceled package gets no notice, and leaving here also spares the request.
  if (status === "canceled") return;
  const { package: summary } = await askForPackages<FoundContextPackage>("get", { vaultId, jobId });
  // A package that succeeded opens on its own screen. A failed one leads to the list, because
  // PackagesScreen opens only those that succeeded, and the row there shows the error.
  if (status === "succeeded") {
    notify("success", `“${nameOf(summary)}” is packed`, {
      action: { label: "Open", run: () => goTo(`/packages/${jobId}`) },
    });
  } else {
    notify("error", `“${nameOf(summary)}” could not be packed.`, {
      action: { label: "See why", run: () => goTo("/packages") },
    });
  }
}
