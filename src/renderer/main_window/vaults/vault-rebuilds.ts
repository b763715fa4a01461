import { VaultIpcChannel, VaultRendererChannel } from "../../../../shared/channels/vault.ts";
import type { RecordCount } from "../../../../shared/vaults/written-records.ts";
import type { RebuildableVault } from "../../../main/services/vault-repair/vault-repair-channel-config.ts";
import { ask, askForOutcome } from "../bridge/ask.ts";
import { bridge } from "../bridge/bridge.ts";
import { Store } from "../bridge/store.ts";
import type { PushedEvent } from "../bridge/use-pushed.ts";
import { notify } from "../notifications/notify.ts";
import { queryClient } from "../queries/query-client.ts";
import { openVaultDialog, vaultDialog } from "./vault-dialog-state.ts";

type Sources = RebuildableVault["sources"];

/** A vault that is being made anew from its folder, or was. */
export interface VaultRebuild {
  readonly vaultId: string;
  /** Tells the run from one that was stopped just before. */
  readonly taskId?: string | undefined;
  readonly name: string;
  readonly sources: Sources;
  readonly state: "running" | "done" | "cancelled" | "failed";
  /** 0 to 100. */
  readonly progress: number;
  /** The place of the source that is being read; none once all are. */
  readonly current?: number | undefined;
  /** Their GUIDs. */
  readonly broughtBack: readonly string[];
  /** What could not be read in the old database. Null where nothing could be. */
  readonly leftBehind: readonly RecordCount[] | null;
  /** The GUIDs of sources that came back, but not as they were in the end. */
  readonly incomplete: readonly string[];
  readonly blockCount?: number;
  readonly problem?: string;
}

interface RunOfRebuild {
  readonly vaultId: string;
  readonly taskId: string;
}

interface RebuildProgress extends RunOfRebuild {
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
    change(data, (rebuild) => advance(rebuild, data)),
  );
  bridge.on<
    PushedEvent<RunOfRebuild & Pick<VaultRebuild, "leftBehind" | "incomplete"> & { totalBlocks: number }>
  >(
    VaultRendererChannel.REHYDRATION_COMPLETED,
    ({ data: { totalBlocks: blockCount, leftBehind, incomplete, ...run } }) => {
      // What was asked while the databases changed places has failed.
      void queryClient.invalidateQueries();
      const outcome = { state: "done", progress: 100, blockCount, leftBehind, incomplete } as const;
      change(run, (rebuild) => ({ ...rebuild, ...outcome }));
      tellEnd(run);
    },
  );
  bridge.on<PushedEvent<RunOfRebuild & { error: string }>>(
    VaultRendererChannel.REHYDRATION_FAILED,
    ({ data: { error: problem, ...run } }) => {
      change(run, (rebuild) =>
        rebuild.state === "cancelled" ? rebuild : { ...rebuild, state: "failed", problem },
      );
      tellEnd(run);
    },
  );
}

export async function startRebuild(
  { vaultId, name, sources }: Pick<VaultRebuild, "vaultId" | "name" | "sources">,
  userId: string,
): Promise<void> {
  const { taskId } = await ask(VaultIpcChannel.REHYDRATE_START, { vaultId, userId });
  const started: VaultRebuild = {
    vaultId,
    taskId,
    name,
    sources,
    state: "running",
    progress: 0,
    broughtBack: [],
    leftBehind: [],
    incomplete: [],
  };
  rebuildStore.set((rebuilds) => [...rebuilds.filter((other) => other.vaultId !== vaultId), started]);
}

/** Whether something that was there has not come back. */
export const isPartial = ({ sources, broughtBack, leftBehind, incomplete }: VaultRebuild): boolean =>
  leftBehind?.length !== 0 ||
  incomplete.length > 0 ||
  sources.some(({ guid }) => !broughtBack.includes(guid));

export async function cancelRebuild(vaultId: string): Promise<void> {
  rebuildStore.set((rebuilds) =>
    rebuilds.map((rebuild) => (rebuild.vaultId === vaultId ? { ...rebuild, state: "cancelled" } : rebuild)),
  );
  // It may have ended by itself.
  await askForOutcome(VaultIpcChannel.REHYDRATE_CANCEL, { vaultId });
}

export const forgetRebuild = (vaultId: string): void =>
  rebuildStore.set((rebuilds) => rebuilds.filter((rebuild) => rebuild.vaultId !== vaultId));

function change({ taskId }: RunOfRebuild, work: (rebuild: VaultRebuild) => VaultRebuild): void {
  rebuildStore.set((rebuilds) =>
    rebuilds.map((rebuild) => (rebuild.taskId === taskId ? work(rebuild) : rebuild)),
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
function tellEnd({ vaultId, taskId }: RunOfRebuild): void {
  const rebuild = rebuildStore.value.find((each) => each.taskId === taskId);
  const { value: dialog } = vaultDialog;
  const isWatched = dialog?.kind === "rebuild" && dialog.vaultId === vaultId;
  if (!rebuild || isWatched) return;
  const { state, name } = rebuild;
  const action = { label: "Show", run: () => openVaultDialog({ kind: "rebuild", vaultId }) };
  if (state === "done") {
    const whole = `“${name}”`;
    notify("success", `${isPartial(rebuild) ? `Most of ${whole}` : whole} is rebuilt`, { action });
  } else if (state === "failed") notify("error", `“${name}” could not be rebuilt`, { action });
  else forgetRebuild(vaultId);
}
