import { createHash } from "node:crypto";
import { parse } from "node:path";
import {
  type LinkPreview,
  LinkPreviewLocalUriSchema,
} from "../../../../../shared/link-previews/link-preview.ts";
import type { UserVault } from "../../../database/vault/open-user-vault.ts";
import type { FileSystemAPI } from "../../../filesystem/api/file-system-api.ts";
import { createAddressFinder } from "../../data-grid/link-preview-addresses.ts";
import { VAULT_DATA_ENTRIES } from "../../vault/vault-data-folder.ts";
import { findImageExtension, toMediaType } from "../fetching/preview-image-types.ts";
import { LinkPreviewError } from "../policy/link-preview-error.ts";
import { DEFAULT_LINK_PREVIEW_POLICY } from "../policy/link-preview-fetch-policy.ts";

export interface PictureToStore {
  readonly sourceUrl: string;
  readonly bytes: Uint8Array;
  readonly mimeType: string | undefined;
}

export interface StoredPicture {
  readonly localUri: string;
  readonly sha256: string;
  readonly mimeType: string;
}

interface StoreParts {
  readonly vaultId: string;
  readonly fsApi: Pick<
    FileSystemAPI,
    "createDirectory" | "deleteFile" | "exists" | "listDirectory" | "validateForWindow" | "writeBuffer"
  >;
  readonly vault: Pick<UserVault, "connect" | "write">;
  /** Of one picture. */
  readonly maxBytes?: number;
}

const USED = `
  SELECT image_resource_sha256 AS sha256 FROM link_preview WHERE image_resource_sha256 IS NOT NULL
  UNION SELECT favicon_resource_sha256 FROM link_preview WHERE favicon_resource_sha256 IS NOT NULL`;

/** Keeps the pictures of previews as files of the vault, each content once. */
export class LinkPreviewResourceStore {
  readonly #folder: string;
  readonly #fsApi: StoreParts["fsApi"];
  readonly #vault: StoreParts["vault"];
  readonly #maxBytes: number;
  /** Where the window can load a stored picture, or nothing. */
  readonly resolveLocalUri: (sha256: string) => Promise<string | undefined>;

  constructor({ vaultId, fsApi, vault, maxBytes = DEFAULT_LINK_PREVIEW_POLICY.maxImageBytes }: StoreParts) {
    this.#folder = `vault://${vaultId}/${VAULT_DATA_ENTRIES.linkPreviews}`;
    this.#fsApi = fsApi;
    this.#vault = vault;
    this.#maxBytes = maxBytes;
    this.resolveLocalUri = createAddressFinder(fsApi, vault.connect);
  }

  async putImage({ sourceUrl, bytes, mimeType }: PictureToStore): Promise<StoredPicture> {
    const refuse = (message: string) => new LinkPreviewError(message, "RESOURCE_FAILED", { url: sourceUrl });
    if (bytes.length > this.#maxBytes) throw refuse("Preview resource exceeds maximum size");
    const mediaType = toMediaType(mimeType);
    const extension = findImageExtension(mediaType);
    if (!mediaType || !extension) throw refuse("Unsupported preview resource MIME type");

    const sha256 = createHash("sha256").update(bytes).digest("hex");
    const path = this.resourceVirtualPath(sha256, extension);
    await this.ensureResourceDirectory();
    if (!(await this.#fsApi.exists(path).catch(() => false))) await this.#fsApi.writeBuffer(path, bytes);
    const now = Date.now();
    await this.#vault.write((vault) =>
      vault.run(
        `INSERT INTO link_preview_resource
          (sha256, extension, mime_type, byte_size, source_url, storage_path, created_at, last_used_at)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?)
        ON CONFLICT (sha256) DO UPDATE SET source_url = excluded.source_url, mime_type = excluded.mime_type,
          byte_size = excluded.byte_size, storage_path = excluded.storage_path,
          last_used_at = excluded.last_used_at`,
        sha256,
        extension,
        mediaType,
        bytes.length,
        sourceUrl,
        path,
        now,
        now,
      ),
    );

    const { validPath, fullPath } = await this.#fsApi.validateForWindow(path);
    if (!validPath || !LinkPreviewLocalUriSchema.safeParse(fullPath).success) {
      throw refuse("Preview resource failed renderer URL validation");
    }
    return { localUri: fullPath, sha256, mimeType: mediaType };
  }

  /** The preview with addresses at which its pictures can be loaded now. */
  async resolvePreviewResources(preview: LinkPreview): Promise<LinkPreview> {
    const [image, favicon] = await Promise.all([
      this.#withCurrentUri(preview.image),
      this.#withCurrentUri(preview.favicon),
    ]);
    return { ...preview, ...(image && { image }), ...(favicon && { favicon }) };
  }

  /** Deletes the pictures that belong to no preview any more, also those of which a kill or a lost database has left no row. */
  async deleteUnused(): Promise<void> {
    // The vault's files may be on a drive that isn't connected now.
    if (!(await this.#fsApi.exists(this.#folder))) return;
    const used = new Set(
      this.#vault
        .connect()
        .all<{ sha256: string }>(USED)
        .map(({ sha256 }) => sha256),
    );
    for (const name of await this.#fsApi.listDirectory(this.#folder)) {
      if (!used.has(parse(name).name)) await this.#fsApi.deleteFile(`${this.#folder}/${name}`);
    }
    await this.#vault.write((vault) =>
      vault.run(`DELETE FROM link_preview_resource WHERE sha256 NOT IN (${USED})`),
    );
  }

  ensureResourceDirectory(): Promise<void> {
    return this.#fsApi.createDirectory(this.#folder, { recursive: true });
  }

  resourceVirtualPath(sha256: string, extension: string): string {
    return `${this.#folder}/${sha256}.${extension}`;
  }

  async #withCurrentUri<
    Picture extends { readonly sha256?: string | undefined; localUri?: string | undefined },
  >(picture: Picture | undefined): Promise<Picture | undefined> {
    if (!picture) return undefined;
    const { localUri: _earlier, ...rest } = picture;
    const localUri = picture.sha256 === undefined ? undefined : await this.resolveLocalUri(picture.sha256);
    return { ...rest, ...(localUri !== undefined && { localUri }) } as Picture;
  }
}
