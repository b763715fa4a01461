export interface ConsoleRouterConfig {
  /** 0 nothing, 1 errors only, 2 normal, 3 with data, metadata and full timestamps, 4 everything. */
  verbosity: number;
  showStreamingEvents: boolean;
  showLoggingEvents: boolean;
  showData: boolean;
  showMetadata: boolean;
  colorOutput: boolean;
  /** When not empty, only these types are shown and `excludeTypes` has no effect. */
  includeTypes: readonly string[];
  excludeTypes: readonly string[];
  includePatterns: readonly RegExp[];
  excludePatterns: readonly RegExp[];
  timestampFormat: "iso" | "unix" | "relative" | "none";
  /** One line per event instead of a block. */
  compact: boolean;
}

/** A switch chooses everything (true) or errors only (false). The environment has the last word. */
export function resolveConsoleRouterConfig(
  options: boolean | Partial<ConsoleRouterConfig>,
  environment: NodeJS.ProcessEnv,
): ConsoleRouterConfig {
  const given = typeof options === "boolean" ? { verbosity: options ? 4 : 1 } : options;
  return { ...defaultsFor(given.verbosity ?? 0), ...given, ...readOverrides(environment) };
}

function defaultsFor(verbosity: number): ConsoleRouterConfig {
  return {
    verbosity,
    showStreamingEvents: verbosity >= 4,
    showLoggingEvents: false,
    showData: verbosity >= 3,
    showMetadata: verbosity >= 3,
    colorOutput: true,
    includeTypes: [],
    excludeTypes: [],
    includePatterns: [],
    excludePatterns: [],
    timestampFormat: verbosity >= 3 ? "iso" : "relative",
    compact: verbosity <= 2,
  };
}

// Switches can only be turned on from outside, and the verbosity changes none of them.
function readOverrides(environment: NodeJS.ProcessEnv): Partial<ConsoleRouterConfig> {
  const verbosity = Number.parseInt(environment.EVENT_BUS_VERBOSITY ?? "", 10);
  return {
    ...(verbosity >= 0 && verbosity <= 4 && { verbosity }),
    ...(environment.EVENT_BUS_SHOW_STREAMING === "true" && { showStreamingEvents: true }),
    ...(environment.EVENT_BUS_SHOW_LOGGING === "true" && { showLoggingEvents: true }),
    ...(environment.EVENT_BUS_SHOW_DATA === "true" && { showData: true }),
    ...(environment.EVENT_BUS_INCLUDE_TYPES && {
      includeTypes: environment.EVENT_BUS_INCLUDE_TYPES.split(","),
    }),
    ...(environment.EVENT_BUS_EXCLUDE_TYPES && {
      excludeTypes: environment.EVENT_BUS_EXCLUDE_TYPES.split(","),
    }),
  };
}
