/*
 * Builds a datastore's package folder on disk for tests, without running an import. The returned
 * functions share one temporary folder and name each stored file by the hash of its text, so a
 * test can refer to a file by text and event number alone. `commit` writes an event's manifest
 * together with its files; `store`, `write` and `remove` change files without touching a manifest.
 */
import { createHash } from "node:crypto";
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import type { ResourceManifestV2, ResourceMaterialization } from "../resource-manifest.ts";

/** The name under which a file with this text is stored. */
export function hashNameOf(text: string, extension = ".txt"): string {
  return createHash("sha256").update(text).digest("hex") + extension;
}

/** The package folder of the datastore "mail", gone after the test. */
export function datastoreFolder() {
  const datastoreDir = join(tempFolder(), "mail");
  mkdirSync(datastoreDir);
  // Event 2 has its files in `mail/events/2/resources`, and its manifest lies there among them.
  const resourcesDir = (event: number) => join(datastoreDir, "events", String(event), "resources");
  const pathOf = (event: number, text: string) => join(resourcesDir(event), hashNameOf(text));

  const write = (event: number, name: string, content: string) => {
    mkdirSync(resourcesDir(event), { recursive: true });
    writeFileSync(join(resourcesDir(event), name), content);
  };
  const store = (event: number, ...texts: string[]) => {
    for (const text of texts) write(event, hashNameOf(text), text);
  };
  /** Gives an event its manifest and the files whose bytes it holds. */
  const commit = (
    event: number,
    texts: Readonly<Record<string, ResourceMaterialization>>,
    changes: Partial<ResourceManifestV2> = {},
  ) => {
    // `sizeBytes` is the text's length in characters, which equals the bytes on disk for ASCII
    // texts.
    const resources = Object.entries(texts).map(([text, materialization]) => {
      // A retained file is listed in the manifest, but this event gets no bytes of it; a test that
      // needs them stores them in another event.
      if (materialization !== "retained") store(event, text);
      // The hash is what precedes the first dot of the stored name.
      const [sha256 = ""] = hashNameOf(text).split(".");
      const entry = { originalName: `${text}.txt`, resourceType: "document", sizeBytes: text.length };
      return [hashNameOf(text), { ...entry, referencedBy: "", sha256, materialization }];
    });
    const counts = { addedCount: 0, unchangedCount: 0, resurrectCount: 0, repairedCount: 0, lostCount: 0 };
    // `changes` comes last, so a test can replace any field, `resources` included. The counts stay
    // 0 whatever `texts` contains, unless a test sets them.
    const manifest = {
      schemaVersion: "kestrune.resource-manifest.v2",
      generatedAt: "2026-01-01T00:00:00.000Z",
      importId: `import-${event}`,
      eventSequence: event,
      previousEventSequence: null,
      supersededBy: null,
      resources: Object.fromEntries(resources),
      changeSet: { ...counts, lost: [] },
      ...changes,
    };
    write(event, "manifest.json", JSON.stringify(manifest));
  };
  const remove = (event: number, text: string) => rmSync(pathOf(event, text));
  return {
    datastoreDir,
    indexPath: join(datastoreDir, "resource-index.json"),
    commit,
    pathOf,
    remove,
    store,
    write,
  };
}
