import { type LinkPreview, LinkPreviewSchema } from "../../../../../shared/link-previews/link-preview.ts";
import type { UserVault } from "../../../database/vault/open-user-vault.ts";
import { isExpired, type LinkPreviewCacheAdapter } from "./link-preview-cache-adapter.ts";

/** Columns that hold a field of the preview as it is. */
const PLAIN_COLUMNS = {
  id: "id",
  source_url: "sourceUrl",
  final_url: "finalUrl",
  canonical_url: "canonicalUrl",
  title: "title",
  description: "description",
  site_name: "siteName",
  publisher: "publisher",
  author: "author",
  type: "type",
  lang: "lang",
  status: "status",
  error_code: "errorCode",
  fetched_at: "fetchedAt",
  expires_at: "expiresAt",
} as const satisfies Readonly<Record<string, keyof LinkPreview>>;

type Row = Readonly<Record<string, string | number | null>>;

/** Keeps the previews of a vault in its database. */
export class LinkPreviewCache implements LinkPreviewCacheAdapter {
  readonly #vault: Pick<UserVault, "connect" | "write">;

  constructor(vault: Pick<UserVault, "connect" | "write">) {
    this.#vault = vault;
  }

  async get(id: string, now = new Date()): Promise<LinkPreview | undefined> {
    const row = this.#vault.connect().get<Row>("SELECT * FROM link_preview WHERE id = ?", id);
    return !row || isExpired(row.expires_at as string | null, now) ? undefined : toPreview(row);
  }

  async set(preview: LinkPreview): Promise<void> {
    const now = Date.now();
    const row = { ...toRow(preview), created_at: now, updated_at: now };
    const columns = Object.keys(row);
    const changes = columns.filter((column) => column !== "id" && column !== "created_at");
    const sql = `
      INSERT INTO link_preview (${columns.join(", ")}) VALUES (${columns.map(toValue).join(", ")})
      ON CONFLICT (id) DO UPDATE SET ${changes.map((column) => `${column} = excluded.${column}`).join(", ")}`;
    await this.#vault.write((vault) => vault.run(sql, row));
  }

  async forget(ids: readonly string[]): Promise<void> {
    const sql = "DELETE FROM link_preview WHERE id IN (SELECT value FROM json_each(?))";
    await this.#vault.write((vault) => vault.run(sql, JSON.stringify(ids)));
  }

  async clear(): Promise<void> {
    await this.#vault.write((vault) => vault.run("DELETE FROM link_preview"));
  }
}

/** No preview has used the picture until now, so that it may just have been deleted. */
const toValue = (column: string): string =>
  column.endsWith("_resource_sha256")
    ? `(SELECT sha256 FROM link_preview_resource WHERE sha256 = @${column})`
    : `@${column}`;

function toRow(preview: LinkPreview): Row {
  const { finalUrl, image, favicon, provenance, rawMetadata } = preview;
  const plain = Object.entries(PLAIN_COLUMNS).map(([column, field]) => [column, preview[field] ?? null]);
  return {
    ...Object.fromEntries(plain),
    normalized_url: finalUrl,
    image_source_url: image?.sourceUrl ?? null,
    image_resource_sha256: image?.sha256 ?? null,
    image_json: toJson(image),
    favicon_source_url: favicon?.sourceUrl ?? null,
    favicon_resource_sha256: favicon?.sha256 ?? null,
    favicon_json: toJson(favicon),
    parser_version: provenance.parserVersion,
    extraction_method: provenance.extractionMethod,
    raw_metadata_json: toJson(rawMetadata),
  };
}

/** Nothing for a row that makes no preview any more. */
function toPreview(row: Row): LinkPreview | undefined {
  const plain = Object.entries(PLAIN_COLUMNS).map(([column, field]) => [field, row[column] ?? undefined]);
  return LinkPreviewSchema.safeParse({
    ...Object.fromEntries(plain),
    image: fromJson(row.image_json),
    favicon: fromJson(row.favicon_json),
    provenance: { parserVersion: row.parser_version, extractionMethod: row.extraction_method },
    rawMetadata: fromJson(row.raw_metadata_json),
  }).data;
}

const toJson = (record: object | undefined): string | null => (record ? JSON.stringify(record) : null);

function fromJson(json: unknown): unknown {
  if (typeof json !== "string") return undefined;
  try {
    return JSON.parse(json);
  } catch {
    // No schema accepts it, so that the page is fetched again.
    return json;
  }
}
