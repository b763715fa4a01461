import { expect, it } from "vitest";
import { decodeSystemPath } from "./decode-system-path.ts";
import { normalizeResolvePath } from "./path-shape.ts";
import { readBlockLocation } from "./read-block-location.ts";

const ofUri = (uri: unknown) => ({ entity: { properties: { location: { uri } } } });
const folder = { entity: { type: "Collection", subtype: "filesystem-set", properties: {} } };

it.each([
  [null, "block metadata is empty; entity.properties.location required"],
  ["{", "invalid metadata JSON"],
  ["7", "metadata is not an object"],
  ["[]", "metadata.entity is missing"],
  [{ entity: {} }, "metadata.entity.properties is missing"],
  [{ entity: { properties: {} } }, "metadata.entity.properties.location is missing"],
  [folder, "filesystem folder sourceUid has empty path"],
  [ofUri(""), "metadata.entity.properties.location.uri is missing"],
  [ofUri("System:///a"), "location.uri has no recognizable scheme: System:///a"],
  [ofUri("file:///a"), "unsupported location.uri scheme 'file' (expected 'system' or 'res')"],
  [ofUri("system://"), "location.uri has empty path"],
  [ofUri("res://"), "res:// URI has empty filename"],
  [ofUri("res://abc.png"), "MALFORMED_RESOURCE_URI: filename 'abc.png' does not match <sha256>.<ext>"],
])("tells what is wrong with the metadata %j", (metadata, detail) => {
  const text = typeof metadata === "object" && metadata ? JSON.stringify(metadata) : metadata;
  expect(() => readBlockLocation("7", text, "filesystem:")).toThrow(expect.objectContaining({ detail }));
});

it("finds what is attached to a mail", () => {
  const filename = `${"a".repeat(64)}.csv`;
  const uri = `res://${filename}`;
  const metadata = JSON.stringify({ entity: { type: "Attachment", properties: { resource_uri: uri } } });
  expect(readBlockLocation("7", metadata, "mail:attachment:0")).toEqual({ scheme: "res", uri, filename });
});

it.each([
  ["/srv/a\\b.txt", {}, "/srv/a\\b.txt"],
  ["/C:/Users/a.txt", { datastoreRoot: "C:/Users" }, "C:/Users/a.txt"],
  ["/C:/Users/a.txt", { platform: "win32" }, "C:/Users/a.txt"],
  ["/C:/Users/a.txt", { platform: "darwin", datastoreRoot: "/Users" }, "/C:/Users/a.txt"],
  ["/C:/Users/a.txt", { platform: "win32", datastoreRoot: "/C:/Users" }, "/C:/Users/a.txt"],
  ["C:", {}, "C:/"],
  ["server\\share\\a.txt", {}, "//server/share/a.txt"],
] as const)("finds the path behind system://%s with %j", (encoded, options, path) => {
  expect(decodeSystemPath(encoded, { platform: "linux", ...options })).toBe(path);
});

it.each([
  ["/data/root/../etc//x/", "linux", "/data/etc/x"],
  ["/", "linux", "/"],
  ["C:\\a\\..\\..\\b", "win32", "C:/b"],
  ["//server/share/../../x", "win32", "//server/share/x"],
  ["//server/share/", "win32", "//server/share"],
] as const)("reads the path %s on %s as %s", (path, platform, normalized) => {
  expect(normalizeResolvePath(path, platform)).toBe(normalized);
});
