/*
 * Checks how virtual paths are taken apart by `parseVirtualPath` and put together by the builders
 * and `childPath`. The two tables run one test per row, first for texts that are accepted and then
 * for texts that are refused. The remaining tests compare built paths with exact strings.
 */
import { describe, expect, it } from "vitest";
import { childPath } from "./child-path.ts";
import { InvalidPathError } from "./file-system-errors.ts";
import { buildAppUri, buildSystemUri, buildVaultUri, parseVirtualPath } from "./path-parser.ts";

describe("virtual paths", () => {
  // Characters such as "#", "%" and "?" come back unchanged, because the text is not read as a
  // URL. A backslash turns into a slash after a drive letter but stays in "/tmp/a\\b".
  it.each([
    ["vault://vault-1", { scheme: "vault", vaultId: "vault-1", relativePath: "" }],
    ["vault://vault-1/", { scheme: "vault", vaultId: "vault-1", relativePath: "" }],
    ["vault://vault-1/C# 100%/Grüße?.md", { vaultId: "vault-1", relativePath: "C# 100%/Grüße?.md" }],
    ["app://config/a.json", { scheme: "app", relativePath: "config/a.json" }],
    ["system://tmp/a", { scheme: "system", relativePath: "/tmp/a" }],
    ["system:///tmp/a\\b", { scheme: "system", relativePath: "/tmp/a\\b" }],
    ["system://C:\\Users\\a", { scheme: "system", relativePath: "C:/Users/a" }],
  ])("%s is parsed", (path, parsed) => {
    // Fields that a row leaves out are not compared, so the third row can omit its scheme.
    // `originalPath` must equal the input in every row.
    expect(parseVirtualPath(path)).toMatchObject({ ...parsed, originalPath: path });
  });

  it.each([
    ["app://", "Invalid virtual path format"],
    ["VAULT://vault-1/a", "Invalid virtual path format"],
    ["notes/a.md", "Invalid virtual path format"],
    ["vault:///x", "Vault path must include vault ID: vault://vault-id/path"],
    ["file:///tmp/a", "Unknown URI scheme: file. Expected 'vault', 'app', or 'system'."],
  ])("%s is refused and named", (path, message) => {
    // A row may give just a part of the message, while `path` has to be the whole refused text.
    const refusal = expect.objectContaining({ message: expect.stringContaining(message), path });
    expect(() => parseVirtualPath(path)).toThrow(refusal);
  });

  it("are built from paths of every platform", () => {
    expect(buildVaultUri("vault-1", "\\docs\\a.md")).toBe("vault://vault-1/docs/a.md");
    expect(buildVaultUri("vault-1", "")).toBe("vault://vault-1");
    expect(() => buildVaultUri("notes", "a.md")).toThrow(
      new InvalidPathError("Invalid vault ID format: notes"),
    );
    expect(buildAppUri("/config/a.json")).toBe("app://config/a.json");
    expect(buildSystemUri("/Users/a")).toBe("system:///Users/a");
    // Without a leading slash the result is still absolute, so both spellings give the same path.
    expect(buildSystemUri("Users/a")).toBe("system:///Users/a");
    expect(buildSystemUri("D:\\x")).toBe("system://D:/x");
  });

  it("are joined with one slash, whether or not the folder ends in one", () => {
    expect(childPath("vault://vault-1/", "a.md")).toBe("vault://vault-1/a.md");
    expect(childPath("app://u", "/docs/a.md")).toBe("app://u/docs/a.md");
    expect(childPath("app://", "logs")).toBe("app://logs");
  });
});
