/*
 * Keeps the state of the application's update in one store and offers the requests that act on it.
 * The store is filled by pushed events and, when a component starts using the hook, by asking for
 * the current status. Installing and checking report their outcome as notifications.
 */
import { useEffect } from "react";
import {
  SystemIpcChannel,
  SystemRendererChannel,
  type UpdateStatus,
} from "../../../../shared/channels/system.ts";
import { ask } from "../bridge/ask.ts";
import { bridge } from "../bridge/bridge.ts";
import { Store, useStore } from "../bridge/store.ts";
import type { PushedEvent } from "../bridge/use-pushed.ts";
import { writeLog } from "../bridge/write-log.ts";
import { notify } from "../notifications/notify.ts";
import { explainBriefly } from "../problems/explain-problem.ts";

/**
 * Shared by all users of the hook, and outlives them; idle until the main part has said otherwise.
 */
const updateStatus = new Store<UpdateStatus>({ phase: "idle" });

/** How far the application's next version has got. */
export function useUpdateStatus(): UpdateStatus {
  useEffect(() => {
    // Set by the first event. The subscription starts before the question is asked, so an answer
    // that arrives after an event may be older than it, and is then dropped.
    let isOutdated = false;
    const unsubscribe = bridge.on<PushedEvent<{ status: UpdateStatus }>>(
      SystemRendererChannel.UPDATE_STATUS,
      ({ data }) => {
        isOutdated = true;
        updateStatus.set(data.status);
      },
    );
    fetchStatus().then(
      (status) => isOutdated || updateStatus.set(status),
      (error: unknown) => writeLog("warn", "The state of the update is unknown", { error }),
    );
    return unsubscribe;
  }, []);
  return useStore(updateStatus);
}

const fetchStatus = () => ask(SystemIpcChannel.GET_UPDATE_STATUS);

/** Installs the version that is ready. */
export async function restartIntoUpdate(): Promise<void> {
  // Any other answer means that nothing was installed. The status is then fetched again, so a
  // restart button that no longer applies can go.
  const { status } = await ask(SystemIpcChannel.APPLY_UPDATE);
  if (status === "restarting") return;
  notify("info", "There is no update to install any more.");
  updateStatus.set(await fetchStatus());
}

/** The main part says itself why it could not check. */
const NOT_CHECKED: readonly string[] = ["error", "dev-mode", "disabled"];

/** What is found arrives as events. */
export async function checkForUpdates(): Promise<void> {
  try {
    const { status } = await ask(SystemIpcChannel.CHECK_FOR_UPDATES);
    // Being up to date is claimed only if the check took place and the phase is idle afterwards.
    // With "disabled" the status isn't even fetched, and with a download under way the indicator
    // tells enough.
    const isUpToDate = !NOT_CHECKED.includes(status) && (await fetchStatus()).phase === "idle";
    if (isUpToDate) notify("success", "You have the latest version.");
  } catch (error) {
    notify("error", `Updates could not be looked for. ${explainBriefly(error)}`);
  }
}
