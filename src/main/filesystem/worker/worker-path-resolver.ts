import type { ExecutionContextState } from "../../database/context/execution-context-state.ts";
import { isPathPermitted } from "../../database/context/is-path-permitted.ts";
import { joinBelow } from "./join-below.ts";
import { liesWithin } from "./lies-within.ts";
import { fromSystemPath } from "./system-path.ts";
import type { WorkerFileOperation } from "./worker-files.ts";

const PERMISSION_LISTS = { read: "readable", write: "writable", delete: "deletable" } as const;

/** Finds the physical paths of an actor's files and tests the actor's rights to them. */
export class WorkerPathResolver {
  readonly #state: ExecutionContextState;

  constructor(state: ExecutionContextState) {
    this.#state = state;
  }

  resolve(path: string): string {
    const slashed = path.replaceAll("\\", "/");
    const vault = /^vault:\/\/([^/]*)(.*)$/s.exec(slashed);
    if (vault) return joinBelow(this.#vaultFolder(vault[1]!), vault[2]!, path);
    if (path.startsWith("system://")) return fromSystemPath(path);
    if (slashed.startsWith("app://")) {
      return joinBelow(this.#state.environment.appDataPath, slashed.slice("app://".length), path);
    }
    return slashed;
  }

  #vaultFolder(vaultId: string): string {
    const vault = this.#state.environment.vaults.find(({ id }) => id === vaultId);
    if (!vault) throw new Error(`Vault not found: ${vaultId}`);
    return vault.path;
  }

  checkPermission(operation: WorkerFileOperation, path: string): void {
    const entries = this.#state.capabilities.filesystem.permissions[PERMISSION_LISTS[operation]];
    if (!isPathPermitted(path, entries) || !this.#reallyLiesWithin(path, entries, operation)) {
      throw new Error(`Permission denied: ${operation} on ${path}`);
    }
  }

  #reallyLiesWithin(path: string, entries: readonly string[], operation: WorkerFileOperation): boolean {
    if (isPathPermitted("system:///", entries)) return true;
    const reachable = entries.filter((entry) => this.#isKnown(entry));
    return liesWithin(
      this.resolve(path),
      reachable.map((entry) => this.resolve(entry)),
      operation,
    );
  }

  // A right to a vault may outlive the vault.
  #isKnown(entry: string): boolean {
    const vaultId = /^vault:\/\/([^/]*)/.exec(entry)?.[1];
    return vaultId === undefined || this.#state.environment.vaults.some(({ id }) => id === vaultId);
  }
}
