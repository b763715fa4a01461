export interface FileWatcherConfig {
  /** Glob patterns, relative to the watched folder, of entries that are never reported. */
  readonly ignored?: readonly string[];
  /** Whether entries that are there when a watch starts are reported too. */
  readonly includeInitialScan?: boolean;
  /** In milliseconds: a file is reported once its size has stayed the same for the threshold. */
  readonly awaitWriteFinish?: { readonly stabilityThreshold: number; readonly pollInterval: number };
  /** Milliseconds without a further change before a file is reported. */
  readonly debounceDelay?: number;
  /** Above 0, what happens within this many milliseconds is reported together. */
  readonly batchWindow?: number;
}

export const FILE_WATCHER_DEFAULTS = {
  ignored: [
    "**/.git/**",
    "**/node_modules/**",
    "**/.DS_Store",
    "**/*.swp",
    "**/*.tmp",
    "**/*~",
    "**/.*.sw?",
    "**/Thumbs.db",
    "**/__pycache__/**",
    "**/.vscode/**",
    "**/.idea/**",
  ],
  awaitWriteFinish: { stabilityThreshold: 2000, pollInterval: 100 },
  debounceDelay: 2000,
  batchWindow: 0,
} as const satisfies FileWatcherConfig;
