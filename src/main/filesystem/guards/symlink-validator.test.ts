/*
 * Runs SymlinkValidator on real links in a temporary folder. One half shows what passes, the other
 * which links are refused and what the error carries.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { SymlinkValidator } from "./symlink-validator.ts";

function folders() {
  const folder = tempFolder();
  const root = join(folder, "vault");
  // The name begins with that of the root, so a comparison of bare prefixes would take "vault2"
  // for a part of "vault". Only the separator added to the root tells them apart.
  const sibling = join(folder, "vault2");
  mkdirSync(join(root, "docs"), { recursive: true });
  mkdirSync(sibling);
  writeFileSync(join(root, "docs/a.md"), "");
  writeFileSync(join(sibling, "b.md"), "");
  return { folder, root, sibling };
}

describe("SymlinkValidator", () => {
  it("lets files, missing paths and links within the root pass", async () => {
    const { folder, root } = folders();
    symlinkSync(join(root, "docs/a.md"), join(root, "inside"));
    // Its target doesn't exist, so realpath fails with ENOENT, which counts as passing.
    symlinkSync("nowhere", join(root, "dangling"));
    // The root may itself be reached through a link: both sides are resolved before they are
    // compared.
    symlinkSync(root, join(folder, "alias"));
    for (const name of ["docs/a.md", "docs/missing/b.md", "inside", "dangling"]) {
      await SymlinkValidator.validatePathComponents(join(root, name), root);
      await SymlinkValidator.validatePathComponents(join(folder, "alias", name), join(folder, "alias"));
    }
  });

  it("refuses links that lead out, also half-way, and names their target", async () => {
    const { root, sibling } = folders();
    symlinkSync("../vault2", join(root, "out"));
    const message = "SECURITY VIOLATION: Symbolic link points outside allowed scope: ../vault2";
    const refusal = {
      name: "SecurityError",
      message,
      path: join(root, "out"),
      operation: "symlink-validation",
    };
    await expect(SymlinkValidator.validate(join(root, "out"), root)).rejects.toMatchObject(refusal);
    // The walk checks the root, then "out", and stops there. The error therefore names the link
    // and not the file behind it.
    await expect(SymlinkValidator.validatePathComponents(join(root, "out/b.md"), root)).rejects.toMatchObject(
      refusal,
    );
    // Being outside the root is no reason for refusal here: neither "b.md" nor "vault2" is a link.
    await SymlinkValidator.validatePathComponents(join(sibling, "b.md"), root);
  });

  // lstat still succeeds on such a link, and only realpath, which follows it, fails with ELOOP.
  it("refuses links that lead to each other", async () => {
    const { root } = folders();
    symlinkSync("two", join(root, "one"));
    symlinkSync("one", join(root, "two"));
    await expect(SymlinkValidator.validate(join(root, "one"), root)).rejects.toThrow(
      "SECURITY VIOLATION: Circular or excessive symlink chain detected",
    );
  });
});
