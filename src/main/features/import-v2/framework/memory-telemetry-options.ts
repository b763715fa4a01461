export interface MemoryTelemetryOptions {
  /** How much a stage may add before it is noted; 0 notes any growth. */
  readonly heapDeltaWarningBytes: number;
  readonly rssDeltaWarningBytes: number;
  /** The limits of what is kept of one import. */
  readonly maxSnapshots: number;
  readonly maxSerializedBytes: number;
}

const MIB = 1024 * 1024;

/** Each limit as given, else from the environment, else its default. */
export function resolveMemoryTelemetryOptions(
  given: Partial<MemoryTelemetryOptions> = {},
): MemoryTelemetryOptions {
  return {
    heapDeltaWarningBytes:
      given.heapDeltaWarningBytes ?? fromEnvironment("HEAP_DELTA_WARNING_BYTES", 0) ?? 128 * MIB,
    rssDeltaWarningBytes:
      given.rssDeltaWarningBytes ?? fromEnvironment("RSS_DELTA_WARNING_BYTES", 0) ?? 256 * MIB,
    maxSnapshots: given.maxSnapshots ?? fromEnvironment("TELEMETRY_MAX_SNAPSHOTS", 1) ?? 32,
    maxSerializedBytes:
      given.maxSerializedBytes ?? fromEnvironment("TELEMETRY_MAX_SERIALIZED_BYTES", 1) ?? 64 * 1024,
  };
}

function fromEnvironment(name: string, least: number): number | undefined {
  const text = process.env[`KESTRUNE_IMPORT_MEMORY_${name}`]?.trim();
  const value = text ? Number(text) : Number.NaN;
  return Number.isSafeInteger(value) && value >= least ? value : undefined;
}
