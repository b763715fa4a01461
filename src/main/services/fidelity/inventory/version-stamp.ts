export interface FormatDetection {
  readonly family: string;
  readonly version: string;
  /** From 0 to 100. */
  readonly confidence: number;
}

export interface VersionStamp extends Partial<FormatDetection> {
  /** Whatever the caller wants to find again beside the detected format. */
  readonly versionInput: unknown;
}

export function stampVersion(versionInput: unknown, detection?: FormatDetection): VersionStamp {
  return { ...detection, versionInput };
}
