/** Which version of its format a source has. */
export interface SourceSchemaDetection {
  readonly family: string;
  /** "unknown" when the format is recognised without a version. */
  readonly version: string;
  /** 0 to 100. */
  readonly confidence: number;
  /** How it was found out, such as "field-probe". */
  readonly method: string;
  /** Whether the plugin can read it; null when nobody can tell. */
  readonly compatible: boolean | null;
}

export function createDefaultDetection(family: string): SourceSchemaDetection {
  return { family, version: "unknown", confidence: 0, method: "default", compatible: null };
}
