/*
 * Builds the menu of a finished package and carries out what it offers. Copying and revealing
 * start from the menu without being awaited, so they catch their own errors and tell the user.
 * Deleting takes two steps: the menu only puts the summary into `packageToDelete`, which makes
 * PackageWatch show a dialog, and `deletePackage` does the work and leaves errors to its caller.
 */
import { Copy, FolderOpen, Trash2 } from "lucide-react";
import { ShellIpcChannel } from "../../../../shared/channels/shell.ts";
import type {
  ContextPackageSummary,
  DeletedContextPackage,
  LocatedContextPackage,
  ReadContextPackageArtifact,
  ReadContextPackageManifest,
} from "../../../../shared/context-packages/package-results.ts";
import { ask } from "../bridge/ask.ts";
import { Store } from "../bridge/store.ts";
import { notify } from "../notifications/notify.ts";
import type { MenuGroups } from "../primitives/menu.tsx";
import { explainMissing } from "../problems/explain-missing.ts";
import { explainBriefly } from "../problems/explain-problem.ts";
import { queryClient } from "../queries/query-client.ts";
import { askForPackages, keyOfPackages, nameOf } from "./packages.ts";

/** The package that somebody wants to delete. */
export const packageToDelete = new Store<ContextPackageSummary | null>(null);

/** What can be done with a package that is done. */
export const packageMenu = (summary: ContextPackageSummary): MenuGroups => [
  summary.status === "succeeded"
    ? [
        { label: "Copy the text", icon: Copy, onSelect: () => void copyPackage(summary) },
        { label: "Show in folder", icon: FolderOpen, onSelect: () => void revealPackage(summary) },
      ]
    : [],
  [{ label: "Delete", icon: Trash2, danger: true, onSelect: () => packageToDelete.set(summary) }],
];

/**
 * The manifest names the `packageId` and the chunks, both of which `readPart` needs, so it has to
 * be read before any text.
 */
export const readManifest = async ({ vaultId, jobId }: ContextPackageSummary) =>
  (await askForPackages<ReadContextPackageManifest>("readManifest", { vaultId, jobId })).manifest;

/**
 * Takes the `packageId` from the manifest, where the other requests here take the `jobId` of the
 * summary.
 */
export async function readPart(vaultId: string, packageId: string, chunkId: string): Promise<string> {
  const request = { vaultId, packageId, chunkId };
  return (await askForPackages<ReadContextPackageArtifact>("readText", request)).content;
}

export async function copyPackage(summary: ContextPackageSummary): Promise<void> {
  try {
    const { packageId, chunks } = await readManifest(summary);
    const parts: string[] = [];
    // Parts are read one after another in the order of the manifest, so chunks A, B and C are
    // joined as A, blank line, B, blank line, C. The clipboard is written only after the last one,
    // so a part that fails leaves it as it was.
    for (const { chunkId } of chunks) parts.push(await readPart(summary.vaultId, packageId, chunkId));
    await navigator.clipboard.writeText(parts.join("\n\n"));
    notify("success", `Copied the text of “${nameOf(summary)}”`);
  } catch (error) {
    notify("error", `The text could not be copied. ${explainBriefly(error)}`);
  }
}

export async function revealPackage({ vaultId, jobId }: ContextPackageSummary): Promise<void> {
  try {
    const { path } = await askForPackages<LocatedContextPackage>("locate", { vaultId, jobId });
    await ask(ShellIpcChannel.REVEAL, { target: { type: "physical", path } });
  } catch (error) {
    // The explanation for something missing comes first; the general sentence stands in when
    // `explainMissing` has none.
    notify("error", explainMissing(error) ?? `The folder could not be shown. ${explainBriefly(error)}`);
  }
}

/**
 * Has no `catch`: a refusal rejects, and the list is then not asked for again.
 */
export async function deletePackage({ vaultId, jobId }: ContextPackageSummary): Promise<void> {
  await askForPackages<DeletedContextPackage>("delete", { vaultId, jobId });
  // Uses the same key as usePackages, so a list on screen is read anew. Awaiting it means that the
  // promise settles after that refetch.
  await queryClient.invalidateQueries({ queryKey: keyOfPackages(vaultId) });
}
