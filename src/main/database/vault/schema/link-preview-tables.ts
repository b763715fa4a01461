/*
 * Defines the stored previews of links and the image files that they show. A preview points to up
 * to two files, its image and its favicon, by the hash of their content, so several previews can
 * share one file.
 */
import type { ColumnDefinition, TableDefinition } from "../../tables/table-definition.ts";
import { REQUIRED_INTEGER, REQUIRED_TEXT, TEXT, TEXT_KEY } from "./columns.ts";

/**
 * The column has to stay nullable: deleting a stored file sets it to null and keeps the preview.
 */
const STORED_IMAGE: ColumnDefinition = {
  type: "TEXT",
  references: { table: "link_preview_resource", column: "sha256", onDelete: "SET NULL" },
};

/**
 * The hash is the key, so equal bytes from two addresses make one row, which has room for only one
 * `source_url`.
 */
export const linkPreviewResource: TableDefinition = {
  name: "link_preview_resource",
  columns: {
    sha256: TEXT_KEY,
    extension: REQUIRED_TEXT,
    mime_type: TEXT,
    byte_size: REQUIRED_INTEGER,
    source_url: REQUIRED_TEXT,
    storage_path: REQUIRED_TEXT,
    created_at: REQUIRED_INTEGER,
    last_used_at: REQUIRED_INTEGER,
  },
  indexes: {
    idx_link_preview_resource_mime: ["mime_type"],
    idx_link_preview_resource_last_used: ["last_used_at"],
  },
};

/**
 * No index here is unique, so the table itself does not stop a second preview of the same address.
 * `fetched_at` and `expires_at` are texts, while `created_at` and `updated_at` are integers: they
 * cannot be compared directly.
 */
export const linkPreview: TableDefinition = {
  name: "link_preview",
  columns: {
    id: TEXT_KEY,
    source_url: REQUIRED_TEXT,
    normalized_url: REQUIRED_TEXT,
    final_url: REQUIRED_TEXT,
    canonical_url: TEXT,
    title: TEXT,
    description: TEXT,
    site_name: TEXT,
    publisher: TEXT,
    author: TEXT,
    type: TEXT,
    lang: TEXT,
    image_source_url: TEXT,
    image_resource_sha256: STORED_IMAGE,
    image_json: TEXT,
    favicon_source_url: TEXT,
    favicon_resource_sha256: STORED_IMAGE,
    favicon_json: TEXT,
    status: REQUIRED_TEXT,
    error_code: TEXT,
    fetched_at: REQUIRED_TEXT,
    expires_at: TEXT,
    parser_version: REQUIRED_TEXT,
    extraction_method: REQUIRED_TEXT,
    raw_metadata_json: TEXT,
    created_at: REQUIRED_INTEGER,
    updated_at: REQUIRED_INTEGER,
  },
  indexes: {
    idx_link_preview_source_url: ["source_url"],
    idx_link_preview_normalized_url: ["normalized_url"],
    idx_link_preview_canonical_url: ["canonical_url"],
    idx_link_preview_status: ["status"],
    idx_link_preview_expires_at: ["expires_at"],
    idx_link_preview_fetched_at: ["fetched_at"],
  },
};
