import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { DEFAULT_PROPERTY_FLAGS } from "../../../shared/vocabulary/property-flags.ts";
import { StructuralShapes } from "../../../shared/vocabulary/shapes.ts";
import type { RaindropSourceMode } from "./raindrop-bookmark.ts";
import { type BlockDates, earlierDate, laterDate } from "./raindrop-dates.ts";
import { raindropFolderUid } from "./source-uids.ts";

export interface RaindropFolderEntry {
  readonly path: readonly string[];
  readonly parentUid: string;
  /** How deep it lies. */
  readonly sequence: number;
  ctime?: Date;
  mtime?: Date;
}

const ROOT_TITLES = { api: "Raindrop", csv: "Raindrop CSV Backup" } as const;

/** Learns from the bookmarks which folders there are, and gives each the time span of all that lies below it. */
export class RaindropContainerDateAccumulator {
  readonly rootUid: string;
  rootCtime: Date | undefined;
  rootMtime: Date | undefined;
  readonly folders = new Map<string, RaindropFolderEntry>();
  readonly #sourceMode: RaindropSourceMode;

  constructor(sourceMode: RaindropSourceMode, rootUid: string) {
    this.#sourceMode = sourceMode;
    this.rootUid = rootUid;
  }

  /** Answers the name of the block that holds the bookmark. */
  record(folderPath: readonly string[], { ctime, mtime }: BlockDates): string {
    this.rootCtime = earlierDate(this.rootCtime, ctime);
    this.rootMtime = laterDate(this.rootMtime, mtime);
    let parentUid = this.rootUid;
    for (const sequence of folderPath.keys()) {
      const path = folderPath.slice(0, sequence + 1);
      const uid = raindropFolderUid(this.#sourceMode, path);
      const folder: RaindropFolderEntry = this.folders.get(uid) ?? { path, parentUid, sequence };
      folder.ctime = earlierDate(folder.ctime, ctime);
      folder.mtime = laterDate(folder.mtime, mtime);
      this.folders.set(uid, folder);
      parentUid = uid;
    }
    return parentUid;
  }

  /** The root, then the folders, the topmost first. */
  buildContainerBlocks(rootTitle: string | undefined, fallback: Date): PluginBlockOutput[] {
    const folders = [...this.folders].toSorted(
      ([uid, { path }], [otherUid, other]) =>
        path.length - other.path.length || uid.localeCompare(otherUid, "en"),
    );
    return [
      this.#buildRoot(rootTitle || ROOT_TITLES[this.#sourceMode], fallback),
      ...folders.map(([uid, folder]) => this.#buildFolder(uid, folder, fallback)),
    ];
  }

  #buildRoot(title: string, fallback: Date): PluginBlockOutput {
    return {
      source_uid: this.rootUid,
      content: title,
      container: null,
      sequence: 0,
      structure_type: "sequence",
      is_boundary: true,
      is_entry: false,
      ctime: this.rootCtime ?? fallback,
      mtime: this.rootMtime ?? this.rootCtime ?? fallback,
      metadata: {
        ...describeCollection(title),
        processed_data: { datasource: "raindrop", blockType: "root", sourceMode: this.#sourceMode },
      },
    };
  }

  #buildFolder(uid: string, folder: RaindropFolderEntry, fallback: Date): PluginBlockOutput {
    const { path, parentUid: container, sequence, ctime, mtime } = folder;
    const name = path.at(-1) ?? "Unsorted";
    const folderPath = path.join("/");
    return {
      source_uid: uid,
      content: name,
      container,
      sequence,
      structure_type: "sequence",
      is_boundary: true,
      is_entry: false,
      ctime: ctime ?? fallback,
      mtime: mtime ?? ctime ?? fallback,
      metadata: {
        ...describeCollection(name),
        original: { folder_path: folderPath },
        processed_data: {
          datasource: "raindrop",
          blockType: "folder",
          sourceMode: this.#sourceMode,
          folderPath,
        },
      },
    };
  }
}

const describeCollection = (name: string) => ({
  entity: {
    type: EntityType.Collection,
    subtype: "bookmark-collection",
    properties: { name, platform: "raindrop" },
  },
  shape: StructuralShapes.container.folder(),
  propertyFlags: DEFAULT_PROPERTY_FLAGS,
});
