import { expect, it } from "vitest";
import type { ImportPlugin } from "./import-plugin.ts";
import { ImportPluginRegistry } from "./import-plugin-registry.ts";
import { TestPlugin } from "./test-plugin.ts";
import { V2PluginRegistry } from "./v2-plugin-registry.ts";

function plugin(id: string, isRemote = false): ImportPlugin {
  return { id, isRemote, pluginVersion: 1, execute: new TestPlugin().execute };
}

const registry = new V2PluginRegistry({
  chatgpt: () => plugin("chatgpt"),
  readwise: async () => plugin("readwise", true),
  mbox: () => plugin("mbox"),
});

it("finds an importer by every name of its data source, and makes a new one each time", async () => {
  expect(registry.getCanonicalPluginId("mbox-email")).toBe("mbox");
  expect(await registry.isRemotePlugin("readwise-reader-remote")).toBe(true);
  expect(await registry.isRemotePlugin("mbox")).toBe(false);
  const [first, second] = await Promise.all([1, 2].map(() => registry.getPluginByDatasource("mbox-email")));
  expect(first?.id).toBe("mbox");
  expect(second).not.toBe(first);
  expect(await registry.getPluginByDatasource("pdf")).toBeUndefined();
  expect(["", undefined, "mbox", "pdf"].map((name) => registry.getArchivePolicy(name))).toEqual(
    Array(4).fill("full"),
  );
});

it("lists the importers that exist, with what their descriptors say", () => {
  const [chatgpt, ...others] = registry.getAvailablePlugins();
  expect(chatgpt).toEqual({
    id: "chatgpt",
    name: "ChatGPT",
    description: "Import ChatGPT data",
    version: "1.0.0",
    supportedTypes: ["json"],
    supportsDirectory: "both",
    supportsMultipleFiles: false,
    isRemote: false,
    capabilities: expect.any(Array),
    schemaCompatibility: expect.any(Array),
    metadataDomainType: "conversation",
    metadataSchemaVersion: "1.0.0",
  });
  expect(others.map(({ id }) => id)).toEqual(["readwise", "mbox"]);
});

it("refuses an importer whose data source has no name", () => {
  const incomplete = new V2PluginRegistry({ unheard: () => plugin("unheard") });
  expect(() => incomplete.getSupportedDatasources()).toThrow(
    "Plugin 'unheard' is missing from PLUGIN_DATASOURCE_NAMES.",
  );
});

it("replaces an importer of the same id under all of its names", () => {
  const plugins = new ImportPluginRegistry();
  plugins.register({ plugin: plugin("roam-research"), datasourceNames: ["roam", "roam-research"] });
  const replacement = plugin("roam-research");
  plugins.register({ plugin: replacement, datasourceNames: ["roam"] });
  expect(plugins.getPlugin("roam-research")).toBe(replacement);
  expect(plugins.getPlugin("pdf")).toBeUndefined();
});
