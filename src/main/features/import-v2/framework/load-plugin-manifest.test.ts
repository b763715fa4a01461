import { expect, it, vi } from "vitest";
import { loadPluginManifest } from "./load-plugin-manifest.ts";
import { PLUGIN_MANIFEST_INDEX } from "./plugin-manifest-index.ts";

vi.mock("./plugin-manifest-index.ts", async (importOriginal) => {
  const original = await importOriginal<typeof import("./plugin-manifest-index.ts")>();
  return {
    PLUGIN_MANIFEST_INDEX: {
      ...original.PLUGIN_MANIFEST_INDEX,
      broken: { version: "one", capabilities: [5] },
    },
  };
});

it("finds every manifest valid but the broken one", () => {
  for (const id of Object.keys(PLUGIN_MANIFEST_INDEX).filter((id) => id !== "broken")) {
    expect(loadPluginManifest(id)).toBe(loadPluginManifest(id));
  }
  expect(() => loadPluginManifest("broken")).toThrow(
    /^Invalid plugin manifest for "broken":\n {2}- version: must be a semantic version\n {2}- capabilities\.0: /,
  );
});

it.each(["nobody", "toString"])("names the plugins that there are instead of %s", (id) => {
  const available = Object.keys(PLUGIN_MANIFEST_INDEX).join(", ");
  expect(() => loadPluginManifest(id)).toThrow(
    `Plugin manifest not found for "${id}": not present in plugin-manifest-index. Available plugins: ${available}`,
  );
});
