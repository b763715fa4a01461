/*
 * Checks what paths a user may import from, and what an import may then touch. The validator
 * throws for system and sensitive directories, and otherwise gives back the path of an existing
 * file. The manager turns paths into virtual ones and answers for a grant whether reading or
 * writing is allowed.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { PermissionManager } from "./permission-manager.ts";
import { UserPathValidator } from "./user-path-validator.ts";

describe("a path of the user's", () => {
  // The order of the checks carries these cases: a path that gets past the directory rules ends in
  // "Import source not found", so that message means that no rule held it back. Dots, also encoded
  // as %2e, are resolved first, and "/usrdata" shows that a system directory matches by whole
  // names.
  it.each([
    ["/usr", /system directory: \/usr$/],
    ["/usr/local/data", /system directory: \/usr$/],
    ["/tmp/../etc/hosts", /system directory: \/etc$/],
    ["/tmp/%2e%2e/etc/hosts", /system directory: \/etc$/],
    ["/run/user/1000/key", /system directory: \/run$/],
    ["/home/me/.ssh/keys", /sensitive directory: \.ssh$/],
    ["/home/me/project.aws-notes", /sensitive directory: \.aws$/],
    ["/home/me/AppData/Roaming/Mail/box", /sensitive directory: AppData\/Roaming$/],
    ["/usrdata", /^Import source not found: \/usrdata$/],
    ["/run/media/me/stick", /^Import source not found/],
    ["/run/user/1000/gvfs/smb-share:server=nas,share=mail", /^Import source not found/],
    ["/run/user/1000/gvfs/../keyring", /system directory: \/run$/],
    ["/home/me/AppData/Roaming/Opera Software/Opera Stable", /^Import source not found/],
    ["/home/me/AppData/Roaming/Roam Research/backups", /^Import source not found/],
    ["/home/me/AppData/Roaming/Apple Computer/MobileSync/Backup/1", /^Import source not found/],
    ["/home/me/AppData/Roaming/Kestrune/config/agent-workspaces/1", /^Import source not found/],
    ["/home/me/AppData/Roaming/Kestrune/config/database", /sensitive directory: AppData\/Roaming$/],
  ])("%s is refused for its own reason", (path, message) => {
    expect(() => UserPathValidator.validateUserPath(path)).toThrow(message);
  });

  it("means the file that bears this very name, before one that an address would mean", () => {
    const folder = tempFolder();
    const [literal, decoded] = ["a%20b.txt", "a b.txt"].map((name) => join(folder, name));
    writeFileSync(decoded!, "");
    // Only the decoded name exists yet, so the address reading is used.
    expect(UserPathValidator.validateUserPath(literal!)).toBe(decoded);
    // Now both exist, and the literal name wins.
    writeFileSync(literal!, "");
    expect(UserPathValidator.validateUserPath(literal!)).toBe(literal);
    // "%.t" is no valid escape, so decoding this name can't work and the path must come back as it
    // is.
    const odd = join(folder, "100%.txt");
    writeFileSync(odd, "");
    expect(UserPathValidator.validateUserPath(odd)).toBe(odd);
  });
});

it("lets an import read its source and the vault, and write the vault's datastores only", () => {
  const folder = tempFolder();
  mkdirSync(join(folder, "a"));
  const grant = PermissionManager.grantUserImportPermissions("vault-1", join(folder, "a"));
  const source = PermissionManager.toVirtualPath(join(folder, "a"));
  expect(source).toBe(`system://${folder}/a`);
  const may = (operation: "read" | "write", path: string) =>
    PermissionManager.isPathAllowed(path, grant, operation);
  // The second path is the sibling folder "ab". It begins with the same text as the source but
  // doesn't lie inside it.
  expect([may("read", `${source}/x`), may("read", `${source}b`), may("write", source)]).toEqual([
    true,
    false,
    false,
  ]);
  const datastores = "vault://vault-1/datastores/x";
  expect([may("read", datastores), may("write", datastores)]).toEqual([true, true]);
  expect([may("read", "vault://vault-1/other"), may("write", "vault://vault-1/other")]).toEqual([
    true,
    false,
  ]);
  // The same trap with the vault's id: "vault-12" begins with "vault-1".
  expect(may("read", "vault://vault-12/x")).toBe(false);
  // Backslashes become slashes and the drive letter stays.
  expect(PermissionManager.toVirtualPath("C:\\Users\\me")).toBe("system://C:/Users/me");
});
