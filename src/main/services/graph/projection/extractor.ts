/** Who makes the assertions that come from blocks' metadata. */
export const METADATA_EXTRACTOR = { extractorId: "metadata-projector", extractorVersion: "1.0.0" } as const;
