/** Columns of blocks by which a list can be sorted. */
const SORTABLE_FIELDS = [
  "_id",
  "source_uid",
  "content",
  "sequence",
  "ctime",
  "mtime",
  "structure_type",
  "is_boundary",
  "is_entry",
  "datastore",
  "container",
  "root_id",
];

export interface FtsSort {
  readonly field: string;
  readonly direction: "asc" | "desc";
}

/** Fails unless the results of a full-text search can be sorted so. */
export function checkFtsSorts(sorts: readonly FtsSort[]): void {
  for (const { field } of sorts) {
    if (SORTABLE_FIELDS.includes(field)) continue;
    throw new Error(`Invalid sort field: "${field}". Allowed fields: ${SORTABLE_FIELDS.join(", ")}`);
  }
}
