import { useEffect } from "react";
import { type LongWrite, VaultRendererChannel } from "../../../../shared/channels/vault.ts";
import { bridge } from "../bridge/bridge.ts";
import { Store, useStore } from "../bridge/store.ts";
import type { PushedEvent } from "../bridge/use-pushed.ts";
import { dismissToast, putToast } from "./notify.ts";

const TOAST = "waiting";
/** Longer than anybody waits. */
const TOAST_MS = 24 * 60 * 60_000;

const waitingStore = new Store<string | null>(null);
/** How many places would say it where the user looks. */
const noteCountStore = new Store(0);

export function followWaiting(): void {
  bridge.on<PushedEvent<{ readonly waitsFor: LongWrite | null }>>(
    VaultRendererChannel.CHANGES_WAIT,
    ({ data: { waitsFor } }) => waitingStore.set(waitsFor && describe(waitsFor)),
  );
}

/** For what a change of the user's waits, to be said in this place. Nothing while none has to wait for long. */
export function useWaitingNote(): string | null {
  useEffect(() => {
    noteCountStore.set((count) => count + 1);
    return () => noteCountStore.set((count) => count - 1);
  }, []);
  return useStore(waitingStore);
}

export const useIsWaiting = (): boolean => useStore(waitingStore) !== null;

/** Says it to those who wait in other places. */
export function useWaitingToast(): void {
  const message = useStore(waitingStore);
  const isSaidElsewhere = useStore(noteCountStore) > 0;
  useEffect(() => {
    if (!message || isSaidElsewhere) return;
    putToast({ id: TOAST, kind: "info", message, duration: TOAST_MS });
    return () => dismissToast(TOAST);
  }, [message, isSaidElsewhere]);
}

function describe({ work, source }: LongWrite): string {
  if (work === "import") return source ? `Waiting for the import of “${source}”` : "Waiting for an import";
  if (work === "tidying") return "Waiting until the vault is tidied up";
  return source ? `Waiting until “${source}” is taken back` : "Waiting until a source is taken back";
}
