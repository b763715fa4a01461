import { VaultIpcChannel, VaultRendererChannel } from "../../../../shared/channels/vault.ts";
import type { RebuildableVault } from "../../../main/services/vault-repair/vault-repair-channel-config.ts";
import { ask } from "../bridge/ask.ts";
import { bridge } from "../bridge/bridge.ts";
import { Store } from "../bridge/store.ts";
import type { PushedEvent } from "../bridge/use-pushed.ts";
import { notify } from "../notifications/notify.ts";
import { openVaultDialog, vaultDialog } from "./vault-dialog-state.ts";
import { refetchVaults } from "./vault-requests.ts";

type Sources = RebuildableVault["sources"];

/** A vault that is being made anew from its folder, or was. */
export interface VaultRebuild {
  readonly vaultId: string;
  readonly name: string;
  readonly sources: Sources;
  readonly state: "running" | "done" | "cancelled" | "failed";
  /** 0 to 100. */
  readonly progress: number;
  /** The place of the source that is being read; none once all are. */
  readonly current?: number | undefined;
  /** Their GUIDs. */
  readonly broughtBack: readonly string[];
  readonly blockCount?: number;
  readonly problem?: string;
}

interface RebuildProgress {
  readonly vaultId: string;
  readonly datastoreIndex: number;
  readonly datastoreGuid: string;
  readonly stage: string;
  readonly percent: number;
}

/** Counted like so many records, since even a small source takes a moment. */
const SOURCE_WEIGHT = 500;
/** The rest of the time goes into making all of it searchable. */
const READING_SHARE = 0.85;

export const rebuildStore = new Store<readonly VaultRebuild[]>([]);

export function followRebuilds(): void {
  bridge.on<PushedEvent<RebuildProgress>>(VaultRendererChannel.REHYDRATION_PROGRESS, ({ data }) =>
    change(data.vaultId, (rebuild) => advance(rebuild, data)),
  );
  bridge.on<PushedEvent<{ vaultId: string; totalBlocks: number }>>(
    VaultRendererChannel.REHYDRATION_COMPLETED,
    ({ data: { vaultId, totalBlocks } }) => {
      void refetchVaults();
      change(vaultId, (rebuild) => ({ ...rebuild, state: "done", progress: 100, blockCount: totalBlocks }));
      tellEnd(vaultId);
    },
  );
  bridge.on<PushedEvent<{ vaultId: string; error: string }>>(
    VaultRendererChannel.REHYDRATION_FAILED,
    ({ data: { vaultId, error: problem } }) => {
      change(vaultId, (rebuild) =>
        rebuild.state === "cancelled" ? rebuild : { ...rebuild, state: "failed", problem },
      );
      tellEnd(vaultId);
    },
  );
}

export async function startRebuild(
  { vaultId, name, sources }: Pick<VaultRebuild, "vaultId" | "name" | "sources">,
  userId: string,
): Promise<void> {
  const { accepted, message = "" } = await ask<{ accepted: boolean; message?: string }>(
    VaultIpcChannel.REHYDRATE_START,
    { vaultId, userId },
  );
  if (!accepted) throw new Error(message);
  const started = { vaultId, name, sources, state: "running", progress: 0, broughtBack: [] } as const;
  rebuildStore.set((rebuilds) => [...rebuilds.filter((other) => other.vaultId !== vaultId), started]);
}

export async function cancelRebuild(vaultId: string): Promise<void> {
  change(vaultId, (rebuild) => ({ ...rebuild, state: "cancelled" }));
  await ask(VaultIpcChannel.REHYDRATE_CANCEL, { vaultId });
}

export const forgetRebuild = (vaultId: string): void =>
  rebuildStore.set((rebuilds) => rebuilds.filter((rebuild) => rebuild.vaultId !== vaultId));

function change(vaultId: string, work: (rebuild: VaultRebuild) => VaultRebuild): void {
  rebuildStore.set((rebuilds) =>
    rebuilds.map((rebuild) => (rebuild.vaultId === vaultId ? work(rebuild) : rebuild)),
  );
}

export function advance(rebuild: VaultRebuild, event: RebuildProgress): VaultRebuild {
  const { datastoreIndex: index, datastoreGuid, stage, percent } = event;
  if (rebuild.state !== "running") return rebuild;
  if (stage === "finishing") return { ...rebuild, current: undefined, progress: READING_SHARE * 100 };
  const weights = rebuild.sources.map(({ blockCount }) => blockCount + SOURCE_WEIGHT);
  const sum = (parts: readonly number[]) => parts.reduce((total, part) => total + part, 0);
  const done = sum(weights.slice(0, index)) + ((weights[index] ?? 0) * percent) / 100;
  const progress = (done / Math.max(1, sum(weights))) * READING_SHARE * 100;
  const broughtBack = stage === "completed" ? [...rebuild.broughtBack, datastoreGuid] : rebuild.broughtBack;
  return { ...rebuild, current: index, progress, broughtBack };
}

/** Unless the user looks at it. */
function tellEnd(vaultId: string): void {
  const rebuild = rebuildStore.value.find((each) => each.vaultId === vaultId);
  const { value: dialog } = vaultDialog;
  const isWatched = dialog?.kind === "rebuild" && dialog.vaultId === vaultId;
  if (!rebuild || isWatched) return;
  const { state, name } = rebuild;
  const action = { label: "Show", run: () => openVaultDialog({ kind: "rebuild", vaultId }) };
  if (state === "done") notify("success", `“${name}” is rebuilt`, { action });
  else if (state === "failed") notify("error", `“${name}” could not be rebuilt`, { action });
  else forgetRebuild(vaultId);
}
