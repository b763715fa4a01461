import { randomUUID } from "node:crypto";
import { toSystemPath } from "../../../filesystem/worker/system-path.ts";
import { UserPathValidator } from "./user-path-validator.ts";

export interface PermissionScope {
  readonly type: "import-source" | "vault";
  /** A virtual path. */
  readonly basePath: string;
  readonly mode: "read" | "write" | "read-write";
  readonly allowDescendants: boolean;
}

export interface ImportPermissionGrant {
  readonly vaultId: string;
  readonly importId: string;
  readonly scopes: readonly PermissionScope[];
  readonly grantedAt: number;
  readonly grantedBy: "user";
}

/** What an import may touch that the user has started for a file or folder of theirs. */
export const PermissionManager = {
  /** Fails for a source that is not to be imported. */
  grantUserImportPermissions(vaultId: string, userSelectedSourcePath: string): ImportPermissionGrant {
    const sourcePath = UserPathValidator.validateUserPath(userSelectedSourcePath);
    const vault = `vault://${vaultId}`;
    return {
      vaultId,
      importId: randomUUID(),
      scopes: [
        {
          type: "import-source",
          basePath: PermissionManager.toVirtualPath(sourcePath),
          mode: "read",
          allowDescendants: true,
        },
        { type: "vault", basePath: vault, mode: "read", allowDescendants: true },
        { type: "vault", basePath: `${vault}/datastores`, mode: "write", allowDescendants: true },
      ],
      grantedAt: Date.now(),
      grantedBy: "user",
    };
  },

  isPathAllowed(
    virtualPath: string,
    { scopes }: Pick<ImportPermissionGrant, "scopes">,
    operation: "read" | "write",
  ): boolean {
    return scopes.some(
      ({ mode, basePath, allowDescendants }) =>
        (mode === operation || mode === "read-write") &&
        UserPathValidator.isPathWithinScope(virtualPath, basePath, allowDescendants),
    );
  },

  toVirtualPath(path: string): string {
    if (/^(?:vault|system|app):\/\//.test(path)) return path;
    const isOnDrive = /^[a-z]:[\\/]/i.test(path);
    return toSystemPath(isOnDrive ? path.replaceAll("\\", "/") : path);
  },
};
