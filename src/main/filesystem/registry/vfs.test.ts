/*
 * Checks normalising and validating of virtual paths, mostly through `VFS`, and what happens when
 * no adapter is registered. Normalising quietly resolves a path that climbs too far, while
 * validating refuses it with a message that shows both forms.
 */
import { describe, expect, it } from "vitest";
import { normalizeVirtualPath } from "./normalize-virtual-path.ts";
import { validateVirtualPath } from "./validate-virtual-path.ts";
import { VFS } from "./vfs.ts";

/**
 * Shared by the tests and left without providers, which normalising and validating do not need.
 */
const vfs = new VFS();

describe("normalising", () => {
  // A vault without a path gains a slash, and surplus ".." segments stop below the vault ID. The
  // last two rows are no virtual paths by their form, so they come back untouched.
  it.each([
    ["vault://vault-123/foo/./bar", "vault://vault-123/foo/bar"],
    ["vault://vault-123/foo/../bar", "vault://vault-123/bar"],
    ["vault://vault-123/../../etc", "vault://vault-123/etc"],
    ["vault://Vault-ABC\\docs\\a.md", "vault://Vault-ABC/docs/a.md"],
    ["vault://vault-123", "vault://vault-123/"],
    ["vault:///x/y", "vault://x/y"],
    ["vault://vault-1/50%25 #1?.md", "vault://vault-1/50%25 #1?.md"],
    ["app://logs//./a/../b.log", "app://logs/b.log"],
    ["app://../../etc/passwd", "app://etc/passwd"],
    ["app://", "app://"],
    ["system:///var/./log/../tmp", "system:///var/tmp"],
    ["system://a/b/../c", "system://a/c"],
    ["system:///a\\b", "system:///a\\b"],
    ["system://C:\\Users\\me\\..\\docs", "system://C:/Users/docs"],
    ["system://c:/../..", "system://c:/"],
    ["C:\\Users\\a", "C:\\Users\\a"],
    ["VAULT://vault-1/a/../b", "VAULT://vault-1/a/../b"],
  ])("%s gives %s", (path, normalized) => {
    expect(vfs.normalize(path)).toBe(normalized);
  });
});

describe("validating", () => {
  // The first path also has a doubled slash, which shows that the null byte is looked for first.
  it.each([
    ["vault://v/a\0//", "Path contains null bytes"],
    ["VAULT://vault-1/a", "Invalid URI format: VAULT://vault-1/a"],
    ["vault://", "Invalid URI format: vault://"],
    ["vault://vault-123//etc/passwd", "Path contains absolute path injection: vault://vault-123//etc/passwd"],
    ["system:////etc", "Path contains absolute path injection: system:////etc"],
    [
      "vault://vault-123/../../etc",
      "Path escapes root: vault://vault-123/../../etc -> vault://vault-123/etc",
    ],
    ["vault://v/a\\..\\..\\w\\x", "Path escapes root: vault://v/a\\..\\..\\w\\x -> vault://v/w/x"],
    ["app://a/../../b/c", "Path escapes root: app://a/../../b/c -> app://b/c"],
    ["system://C:/../x", "Path escapes root: system://C:/../x -> system://C:/x"],
  ])("refuses %j and says why", (path, message) => {
    expect(() => vfs.validate(path)).toThrow(
      expect.objectContaining({ code: "INVALID_PATH", message, path }),
    );
  });

  // "%2e%2e" is not decoded and "..a" is an ordinary name, so neither climbs. These tests pass if
  // nothing is thrown.
  it.each(["vault://vault-123/a/../b", "app://a/./b", "system:///etc", "vault://vault-1/%2e%2e/..a/Привет"])(
    "lets %s pass",
    (path) => vfs.validate(path),
  );
});

describe("what other computers share", () => {
  // The functions are called directly because `VFS` takes no platform and would use that of the
  // machine running the test.
  it("can be named on Windows", () => {
    const path = "system:////nas/home/Vault/./Inbox";
    validateVirtualPath(path, "win32");
    expect(normalizeVirtualPath(path, "win32")).toBe("system:////nas/home/Vault/Inbox");
  });

  // A computer called "." does not make a network path, so its leading slashes count as doubled.
  // The same holds for any scheme other than system.
  it.each([
    ["system:////nas/home//Vault", "absolute path injection"],
    ["system:////nas/home/../other", "Path escapes root"],
    ["system:////./C:/Windows", "absolute path injection"],
    ["app:////nas/home/Vault", "absolute path injection"],
  ])("lets no other path pass, such as %s", (path, message) => {
    expect(() => validateVirtualPath(path, "win32")).toThrow(message);
  });
});

it("a path without a provider is refused", async () => {
  expect(vfs.getProvider("app")).toBeUndefined();
  // The missing provider shows up as a rejected promise, not as an exception at the call.
  await expect(vfs.read("app://a")).rejects.toMatchObject({ code: "INVALID_PATH", path: "app://a" });
});
