/*
 * Makes sure at startup that the application's folders and files exist. Folders are created before
 * files, since a file such as windows.json needs its folder. Whatever is there already is skipped,
 * so the step can run again, for example after a try that stopped halfway, and then does only what
 * is left. The first failure ends the run and rejects its promise; the entries after it are not
 * reached.
 */
import { join } from "node:path";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { type CommonUserPathType, getCommonUserPath } from "../../core/platform/common-user-path.ts";
import type { FileSystemInterface } from "../../window/files/file-system-interface.ts";
import { ErrorSeverity } from "../pipeline/error-severity.ts";
import type { StartupStep, StartupStepConfig } from "../pipeline/startup-step.ts";

/**
 * A common path, or a folder below it: "help" with the subPath "exports" stands for the exports
 * folder in help. The name serves only the log.
 */
export interface StartupFolder {
  readonly name: string;
  readonly commonPath: CommonUserPathType;
  readonly subPath?: string;
}

/**
 * Here the name is more than a label: it is joined to the common path to give the file's place.
 */
export interface StartupFile {
  readonly name: string;
  readonly commonPath: CommonUserPathType;
}

export interface StartupPaths {
  /** Each after the one that holds it. */
  readonly directories: readonly StartupFolder[];
  /** Created as empty JSON records. */
  readonly files: readonly StartupFile[];
}

const DEFAULT_PATHS: StartupPaths = {
  directories: [
    { name: "config", commonPath: "config" },
    { name: "logs", commonPath: "logs" },
    { name: "database", commonPath: "database" },
    { name: "sourceData", commonPath: "sourceData" },
    { name: "help", commonPath: "help" },
    { name: "exports", commonPath: "help", subPath: "exports" },
    { name: "telemetry", commonPath: "telemetry" },
    { name: "temp", commonPath: "temp" },
    { name: "mergedData", commonPath: "mergedData" },
  ],
  files: [{ name: "windows.json", commonPath: "config" }],
};

/** Creates the folders and files of the application that are missing. */
export class DirectoriesStep implements StartupStep {
  static readonly config: Partial<StartupStepConfig> = {
    displayName: "Preparing directories",
    timeoutMs: 10_000,
    retryable: true,
    maxRetries: 3,
    severity: ErrorSeverity.RECOVERABLE,
    dependencies: ["globals"],
  };

  readonly id = "directories";
  readonly #fileSystem: FileSystemInterface;
  readonly #logger: NamedLogger;
  readonly #paths: StartupPaths;

  constructor(fileSystem: FileSystemInterface, logger: NamedLogger, overrides: Partial<StartupPaths> = {}) {
    this.#fileSystem = fileSystem;
    this.#logger = logger;
    // An override replaces a whole list and isn't merged with it: given only files, the step keeps
    // the default directories but none of the default files.
    this.#paths = { ...DEFAULT_PATHS, ...overrides };
  }

  async run(): Promise<void> {
    for (const folder of this.#paths.directories) this.#createFolder(folder);
    for (const file of this.#paths.files) this.#createFile(file);
  }

  #createFolder({ name, commonPath, subPath = "" }: StartupFolder): void {
    const path = getCommonUserPath(commonPath);
    if (this.#fileSystem.checkIfFileOrFolderExistsSync(path, subPath)) return;
    this.#logger.info(`Creating ${name} directory`, { path, subPath });
    this.#fileSystem.createFolderSync(path, subPath);
  }

  #createFile({ name, commonPath }: StartupFile): void {
    const path = join(getCommonUserPath(commonPath), name);
    if (this.#fileSystem.checkIfFileOrFolderExistsSync(path)) return;
    this.#logger.info(`Creating ${name} file`, { path });
    this.#fileSystem.writeTextFileSync(path, "{}");
    // No result of the write is looked at, so the file is checked for instead; a write that
    // silently did nothing thus fails the step.
    if (!this.#fileSystem.checkIfFileOrFolderExistsSync(path)) {
      throw new Error(`Failed to create ${name} file at ${path}`);
    }
  }
}
