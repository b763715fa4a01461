/** One property of a block that an import changed. Containers are named by their `source_uid`. */
export interface PropertyChange {
  readonly property: string;
  readonly oldValue: unknown;
  readonly newValue: unknown;
}
