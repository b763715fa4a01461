import { readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import type { LinkPreview } from "../../../../../shared/link-previews/link-preview.ts";
import { DatabaseAPI } from "../../../database/database-api.ts";
import { tempInfrastructure } from "../../../database/testing/temp-infrastructure.ts";
import { appContext, userContext } from "../../../database/testing/test-contexts.ts";
import { initializeVaultDatabase } from "../../../database/vault/initialize-vault-database.ts";
import { openUserVault } from "../../../database/vault/open-user-vault.ts";
import { FileSystemAPI } from "../../../filesystem/api/file-system-api.ts";
import { tempFileSystem } from "../../../filesystem/api/testing/temp-file-system.ts";
import { LinkPreviewCache } from "./link-preview-cache.ts";
import { LinkPreviewResourceStore } from "./link-preview-resource-store.ts";

const VAULT = "vault-1a";
const PREVIEW: LinkPreview = {
  id: "1",
  sourceUrl: "site.example",
  finalUrl: "https://site.example/",
  title: "A page",
  fetchedAt: "2026-01-01T00:00:00.000Z",
  expiresAt: "2026-01-02T00:00:00.000Z",
  status: "ready",
  provenance: { extractionMethod: "html", parserVersion: "1" },
};

async function openStores() {
  const dbInfra = tempInfrastructure({}, VAULT);
  await initializeVaultDatabase(new DatabaseAPI(appContext(), dbInfra), VAULT);
  const user = userContext(VAULT);
  const vault = await openUserVault(VAULT, {
    contextService: { getActiveUserContext: async () => user },
    dbInfra,
  });
  const { folder, infrastructure } = tempFileSystem();
  const fsApi = new FileSystemAPI(user, infrastructure as never);
  const pictures = new LinkPreviewResourceStore({ vaultId: VAULT, fsApi, vault, maxBytes: 4 });
  return { folder, pictures, previews: new LinkPreviewCache(vault), vault };
}

it("keeps a picture once, wherever it comes from", async () => {
  const { folder, pictures, vault } = await openStores();
  const picture = { bytes: Buffer.from("logo"), mimeType: "IMAGE/PNG; a=b" };
  const first = await pictures.putImage({ ...picture, sourceUrl: "https://a.example/" });
  expect(await pictures.putImage({ ...picture, sourceUrl: "https://b.example/" })).toEqual(first);
  expect(vault.connect().all("SELECT source_url, byte_size FROM link_preview_resource")).toEqual([
    { source_url: "https://b.example/", byte_size: 4 },
  ]);
  const image = { sourceUrl: "https://a.example/", source: "html", sha256: first.sha256 };
  const preview = { ...PREVIEW, image, favicon: { sourceUrl: "https://a.example/", localUri: "stale" } };
  const resolved = await pictures.resolvePreviewResources(preview);
  expect(resolved.image).toEqual({ ...image, localUri: first.localUri });
  expect(resolved.favicon).toEqual({ sourceUrl: "https://a.example/" });

  rmSync(join(folder, VAULT, "link-previews", `${first.sha256}.png`));
  expect((await pictures.resolvePreviewResources(preview)).image).toEqual(image);
});

it("keeps no picture that belongs to no preview, not even one that it has lost sight of", async () => {
  const { folder, pictures, previews, vault } = await openStores();
  const put = (text: string) =>
    pictures.putImage({ sourceUrl: "https://a.example/", bytes: Buffer.from(text), mimeType: "image/png" });
  const used = await put("used");
  await put("old");
  const lost = await put("lost");
  const image = { sourceUrl: "https://a.example/", source: "html", sha256: used.sha256 } as const;
  await previews.set({ ...PREVIEW, image });
  await vault.write((database) =>
    database.run("DELETE FROM link_preview_resource WHERE sha256 = ?", lost.sha256),
  );
  await pictures.deleteUnused();
  expect(readdirSync(join(folder, VAULT, "link-previews"))).toEqual([`${used.sha256}.png`]);
  expect(vault.connect().all("SELECT sha256 FROM link_preview_resource")).toEqual([{ sha256: used.sha256 }]);
});

it.each([
  ["large", "large", "image/png", "Preview resource exceeds maximum size"],
  ["a program", "<svg", "image/svg+xml", "Unsupported preview resource MIME type"],
  ["of no kind", "logo", undefined, "Unsupported preview resource MIME type"],
])("refuses a picture that is %s", async (_what, content, mimeType, message) => {
  const { pictures } = await openStores();
  const picture = { sourceUrl: "https://a.example/", bytes: Buffer.from(content), mimeType };
  await expect(pictures.putImage(picture)).rejects.toMatchObject({ code: "RESOURCE_FAILED", message });
});

it("keeps a preview until it expires", async () => {
  const { previews, vault } = await openStores();
  await previews.set(PREVIEW);
  await vault.write((database) => database.run("UPDATE link_preview SET created_at = 1, updated_at = 1"));
  await previews.set({ ...PREVIEW, title: "Another title" });
  const [row] = vault
    .connect()
    .all<{ updated_at: number }>("SELECT created_at, updated_at FROM link_preview");
  expect(row).toMatchObject({ created_at: 1 });
  expect(row!.updated_at).toBeGreaterThan(1);

  const expiry = Date.parse(PREVIEW.expiresAt!);
  expect(await previews.get("1", new Date(expiry - 1))).toMatchObject({ title: "Another title" });
  expect(await previews.get("1", new Date(expiry))).toBeUndefined();
  await vault.write((database) => database.run("UPDATE link_preview SET image_json = '{broken'"));
  expect(await previews.get("1", new Date(0))).toBeUndefined();
});
