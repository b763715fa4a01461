export type MountType = "fixed" | "removable" | "network" | "unknown";

/** Which drive holds a folder. */
export interface VolumeIdentity {
  readonly volumeId: string | null;
  readonly volumeName?: string;
  readonly mountType: MountType;
  readonly mountPoint?: string;
  /** How it was found out, for logs and warnings. */
  readonly rawProbeSummary?: string;
}

export const UNKNOWN_VOLUME: VolumeIdentity = { volumeId: null, mountType: "unknown" };
