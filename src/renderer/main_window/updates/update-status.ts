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

const updateStatus = new Store<UpdateStatus>({ phase: "idle" });

/** How far the application's next version has got. */
export function useUpdateStatus(): UpdateStatus {
  useEffect(() => {
    let isOutdated = false;
    const unsubscribe = bridge.on<PushedEvent<{ status: UpdateStatus }>>(
      SystemRendererChannel.UPDATE_STATUS,
      ({ data }) => {
        isOutdated = true;
        updateStatus.set(data.status);
      },
    );
    ask<UpdateStatus>(SystemIpcChannel.GET_UPDATE_STATUS).then(
      (status) => isOutdated || updateStatus.set(status),
      (error: unknown) => writeLog("warn", "The state of the update is unknown", { error }),
    );
    return unsubscribe;
  }, []);
  return useStore(updateStatus);
}

/** Installs the version that is ready. */
export const restartIntoUpdate = (): Promise<unknown> => ask(SystemIpcChannel.APPLY_UPDATE);

/** The main part itself says what came of it; the phases arrive as events. */
export const checkForUpdates = (): Promise<unknown> => ask(SystemIpcChannel.CHECK_FOR_UPDATES);
