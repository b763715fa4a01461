import { mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { recheckDeletionTarget, validateVaultDataDeletionPath } from "./vault-data-deletion.ts";

describe("the deletion of a vault's data folder", () => {
  let userData: string;
  let vaultsData: string;
  let folder: string;

  beforeEach(() => {
    userData = tempFolder();
    vaultsData = join(userData, "vaults-data");
    folder = join(vaultsData, "vault-1");
    mkdirSync(folder, { recursive: true });
    vi.stubEnv("TEST_HARNESS", "true");
    vi.stubEnv("TEST_DATA_PATH", userData);
  });
  afterEach(() => void vi.unstubAllEnvs());

  it("is refused for any other folder", async () => {
    mkdirSync(join(vaultsData, "vault-2"));
    symlinkSync(join(vaultsData, "vault-2"), join(vaultsData, "linked"));
    symlinkSync(tempFolder(), join(vaultsData, "outside"));
    writeFileSync(join(vaultsData, "file"), "");
    const reasonFor = async (vaultId: string, path: string | null) => {
      const validation = await validateVaultDataDeletionPath(vaultId, path);
      return validation.ok || validation.reason;
    };
    expect(await reasonFor("vault-1", null)).toBe("missing-path");
    expect(await reasonFor("vault-1", "   ")).toBe("empty-path");
    expect(await reasonFor("vault-1", `${folder}\0`)).toBe("invalid-path");
    expect(await reasonFor("vault-1", "vaults-data/vault-1")).toBe("relative-path");
    expect(await reasonFor("vault-1", join(vaultsData, "vault-2"))).toBe("unowned-or-relocated-path");
    expect(await reasonFor("..", userData)).toBe("broad-path");
    expect(await reasonFor("../config", join(userData, "config"))).toBe("broad-path");
    expect(await reasonFor("../..", join(userData, ".."))).toBe("outside-vaults-data-root");
    expect(await reasonFor(".", vaultsData)).toBe("outside-vaults-data-root");
    expect(await reasonFor("outside", join(vaultsData, "outside"))).toBe("unsafe-path:SecurityError");
    expect(await reasonFor("linked", join(vaultsData, "linked"))).toBe("symlink-target");
    expect(await reasonFor("file", join(vaultsData, "file"))).toBe("not-directory");
  });

  it("is refused once another folder is in its place", async () => {
    const validation = await validateVaultDataDeletionPath("vault-1", ` ${folder}/ `);
    if (!validation.ok) throw new Error(validation.reason);
    const { target } = validation;
    expect(target).toMatchObject({ canonicalPath: folder, uri: `system://${folder}` });
    expect(target.targetRef).not.toContain("vault-1");
    const recheck = () => recheckDeletionTarget(target);
    expect(await recheck()).toEqual({ ok: true });
    renameSync(folder, join(userData, "moved"));
    expect(await recheck()).toEqual({ ok: true });
    mkdirSync(folder);
    expect(await recheck()).toEqual({ ok: false, reason: "target-changed" });
    rmSync(folder, { recursive: true });
    symlinkSync(join(userData, "moved"), folder);
    expect(await recheck()).toEqual({ ok: false, reason: "target-became-symlink" });
    rmSync(folder);
    writeFileSync(folder, "");
    expect(await recheck()).toEqual({ ok: false, reason: "target-became-non-directory" });
    rmSync(folder);
    expect(await validateVaultDataDeletionPath("vault-1", folder)).toEqual({
      ok: true,
      target: expect.not.objectContaining({ observed: expect.anything() }),
    });
  });
});
