/*
 * Turns the pushed end of a package into a notification with a button, and draws nothing itself.
 * The event brings only ids and a status, so `tellEnd` first reads the summary for the name.
 */
import { ContextPackageEvents } from "../../../../shared/channels/context-packages.ts";
import type { FoundContextPackage } from "../../../../shared/context-packages/package-results.ts";
import { type PushedEvent, usePushed } from "../bridge/use-pushed.ts";
import { writeLog } from "../bridge/write-log.ts";
import { notify } from "../notifications/notify.ts";
import { goTo } from "../routing/route.ts";
import { askForPackages, nameOf } from "./packages.ts";

interface JobEnd {
  readonly vaultId: string;
  readonly jobId: string;
  readonly status: "succeeded" | "failed" | "canceled";
}

/** Says that a package is ready, wherever one is. */
export function usePackageEnds(): void {
  usePushed<PushedEvent<JobEnd>>(ContextPackageEvents.JOB_FINALIZED, ({ data }) => {
    // Nobody awaits the lookup, so its failure is caught and logged here, and the user then gets
    // no notice.
    tellEnd(data).catch((error: unknown) =>
      writeLog("warn", "The end of a package could not be told", { error }),
    );
  });
}

async function tellEnd({ vaultId, jobId, status }: JobEnd): Promise<void> {
  // Stands before the request, as a canceled package needs neither a name nor a notice.
  if (status === "canceled") return;
  const { package: summary } = await askForPackages<FoundContextPackage>("get", { vaultId, jobId });
  // Success opens the package itself. Failure opens the list, where the row of a failed package
  // shows its error.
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
