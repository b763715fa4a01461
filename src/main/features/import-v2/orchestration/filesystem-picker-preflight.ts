/*
 * Decides whether a folder picked by the user can be imported, and describes it if so. A request
 * is checked against the schema, then `#examine` gathers the folders already in use, has
 * `validateFilesystemRoot` compare the picked one with them, asks the disk whether it is a folder,
 * and only then runs the probes. Each refusal is an answer with `ok: false` and a code; exceptions
 * from these steps are turned into such answers too.
 */
import { stat } from "node:fs/promises";
import { z } from "zod";
import { toVaultId } from "../../../database/vault-names.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ActiveImport } from "./active-import.ts";
import { datastoreGuidOf } from "./datastore-guid-of.ts";
import { type ImportedRoot, type RootConflict, validateFilesystemRoot } from "./filesystem-root.ts";
import { openImportVault } from "./import-vaults.ts";

export interface FolderScanOptions {
  readonly includeHidden?: boolean | undefined;
  readonly userExcludes?: readonly string[] | undefined;
  readonly treatPackageBundlesAsFolders?: boolean | undefined;
  readonly maxDepth?: number | undefined;
}

/** How the importer of folders describes one before it is imported. Neither fails. */
export interface FolderProbes {
  preScan(rootPath: string, options: FolderScanOptions): Promise<object>;
  captureVolumeIdentity(path: string): Promise<object>;
}

export type FilesystemPickerAnswer =
  | { readonly ok: true; readonly path: string; readonly preScan: object; readonly volume: object }
  | {
      readonly ok: false;
      /**
       * Missing only for `BAD_REQUEST`, where no valid path is known.
       */
      readonly path?: string;
      readonly code: string;
      readonly message: string;
      /**
       * Given only with the code `PATH_OVERLAP`.
       */
      readonly conflict?: RootConflict;
    };

const RequestSchema = z.object({
  vaultId: z.string().optional(),
  path: z.string().min(1),
  datastoreId: z.string().optional(),
  includeHidden: z.boolean().optional(),
  userExcludes: z.array(z.string()).optional(),
  treatPackageBundlesAsFolders: z.boolean().optional(),
  maxDepth: z.int().positive().optional(),
});
export type FilesystemPickerRequest = z.infer<typeof RequestSchema>;

interface FilesystemDatastore {
  readonly guid: string;
  readonly name: string;
  readonly status: string;
  /**
   * Null where the row has no source; such a datastore occupies no folder.
   */
  readonly root: string | null;
}

/** Looks at a folder that the user has picked, before they decide to import it. */
export class FilesystemPickerPreflight {
  readonly #listImports: () => Iterable<ActiveImport>;
  readonly #probes: FolderProbes;

  constructor(listImports: () => Iterable<ActiveImport>, probes: FolderProbes) {
    this.#listImports = listImports;
    this.#probes = probes;
  }

  /**
   * Answers failures instead of rejecting: an unfit request becomes `BAD_REQUEST` with all issues
   * in one message, anything thrown later gets its code from `codeOf`.
   */
  async handleFilesystemPickerPreflight(request: unknown): Promise<FilesystemPickerAnswer> {
    const { success, data, error } = RequestSchema.safeParse(request);
    if (!success) {
      const issues = error.issues.map(({ message }) => message).join(", ");
      return { ok: false, code: "BAD_REQUEST", message: `Filesystem preflight validation failed: ${issues}` };
    }
    try {
      // Without `await` the promise would leave the `try` before it is settled, and its rejection
      // would reach the caller.
      return await this.#examine(data);
    } catch (failure) {
      const message = messageOf(failure);
      return { ok: false, path: data.path, code: codeOf(message), message };
    }
  }

  /** The folders that the vault's datastores follow, and those that are being imported. */
  async listImportedFilesystemDatastoreRoots(vaultId?: string): Promise<ImportedRoot[]> {
    const vault = await openImportVault(vaultId);
    const datastores = vault
      .connect()
      .all<FilesystemDatastore>(
        "SELECT guid, name, status, source_uri AS root FROM datastore WHERE source_domain = 'filesystem'",
      );
    const roots = new Map<string, ImportedRoot>();
    // Rows come before running imports, so when both have the same guid the row's name and path
    // are kept and the import is skipped.
    for (const { guid, name, status, root } of [...datastores, ...this.#listFolderImports(vault.id)]) {
      if (!root || status === "deleting" || status === "deleted" || roots.has(guid)) continue;
      roots.set(guid, { datastoreGuid: guid, datastoreName: name, rootPath: root });
    }
    return [...roots.values()];
  }

  /**
   * What remains in `options` after the three named fields is what the scan takes, so a new field
   * in the schema that isn't meant for the scan has to be taken out here as well.
   */
  async #examine({
    vaultId,
    path: picked,
    datastoreId,
    ...options
  }: FilesystemPickerRequest): Promise<FilesystemPickerAnswer> {
    const roots = await this.listImportedFilesystemDatastoreRoots(vaultId);
    const validation = await validateFilesystemRoot(picked, roots, datastoreId);
    // From here on the path is the one that the validation returns, not the picked text:
    // `docs/../pictures/` has become the plain path of `pictures`.
    const { path } = validation;
    if (validation.verdict === "too-broad") {
      return { ok: false, path, code: "PATH_TOO_BROAD", message: validation.message };
    }
    if (validation.verdict === "overlap") {
      const { message, conflict } = validation;
      return { ok: false, path, code: "PATH_OVERLAP", message, conflict };
    }
    // Comes after the two verdicts, so a whole drive is called too broad even where no such drive
    // exists.
    const obstacle = await findObstacle(path);
    if (obstacle) return { ok: false, path, code: "SOURCE_NOT_DIRECTORY", message: obstacle };
    // The probes don't depend on each other and run side by side. They are expected not to fail;
    // if one did, the answer would be `PREFLIGHT_FAILED`.
    const [preScan, volume] = await Promise.all([
      this.#probes.preScan(path, options),
      this.#probes.captureVolumeIdentity(path),
    ]);
    return { ok: true, path, preScan, volume };
  }

  /**
   * Gives running imports the shape of datastore rows, so that one loop can handle both. Both
   * vault ids are converted first, as the same vault can be written in different ways.
   */
  *#listFolderImports(vaultId: string): Iterable<FilesystemDatastore> {
    for (const active of this.#listImports()) {
      const { datasourceName, datastoreName: name, source, vaultId: target } = active.input;
      if (datasourceName !== "filesystem" || source.type !== "directory") continue;
      if (toVaultId(target) !== toVaultId(vaultId)) continue;
      // This guid is what the caller compares with the rows to recognise an import whose datastore
      // already exists.
      yield { guid: datastoreGuidOf(active), name, status: "pending", root: source.path };
    }
  }
}

/**
 * Undefined means that nothing stands in the way. `stat` follows links, so a link to a folder
 * passes as a folder.
 */
async function findObstacle(path: string): Promise<string | undefined> {
  try {
    if ((await stat(path)).isDirectory()) return undefined;
    return `Filesystem imports require a folder: ${path}`;
  } catch {
    return `The selected folder no longer exists: ${path}`;
  }
}

/**
 * The code depends on the wording of the error: `No access to vault "vault-9"` gives
 * `VAULT_ACCESS_DENIED`. If those messages are reworded, the answer falls back to
 * `PREFLIGHT_FAILED`, so both have to change together.
 */
function codeOf(message: string): string {
  if (message.includes("No active vault")) return "NO_ACTIVE_VAULT";
  return message.includes("No access to vault") ? "VAULT_ACCESS_DENIED" : "PREFLIGHT_FAILED";
}
