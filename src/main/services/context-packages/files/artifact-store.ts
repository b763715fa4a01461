/*
 * Keeps the files of packages in two areas under one root: "staging" while a package is being
 * written, "final" once it is complete. Callers write each artifact to staging, then finalize,
 * which moves the whole folder at once; reading looks in final only, so a half-written package is
 * never read. All paths are built by packageRoot and packagePath, which reject ids and references
 * that would lead out of the package's folder.
 */
import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { mkdir, rename, rm } from "node:fs/promises";
import { dirname, join, relative, resolve, sep } from "node:path";
import { AtomicOperations } from "../../../filesystem/atomic/atomic-operations.ts";
import { pathExists } from "../../../libs/path-exists.ts";

/** A file of a package that is still being written. */
export interface StagedArtifact {
  readonly packageId: string;
  readonly artifactRef: string;
  readonly mimeType: string;
  readonly absolutePath: string;
  /** From the folder of all packages. */
  readonly relativePath: string;
  /**
   * Counts bytes, not characters: "é" is one character but two bytes.
   */
  readonly byteLength: number;
  readonly sha256: string;
}

export interface ArtifactContent {
  readonly packageId: string;
  readonly artifactRef: string;
  readonly content: string | Uint8Array;
  readonly mimeType: string;
}

export interface FinalizedPackage {
  readonly packageId: string;
  readonly absolutePackagePath: string;
  readonly relativePackagePath: string;
}

export const MANIFEST = "manifest.json";

type Area = "staging" | "final";

/**
 * Letters, digits, underscores and hyphens only. Without dots or slashes, an id is always a single
 * folder name.
 */
const PACKAGE_ID = /^[\w-]+$/;
const USER_ONLY = 0o700;

/** The files of a vault's packages. A package is written aside and put into its place as a whole. */
export class ArtifactStore {
  readonly rootDir: string;
  readonly #requireFolder: (() => Promise<void>) | undefined;

  /** Whoever writes says how to find out that the vault's folder is still there: packages can take minutes. */
  constructor({
    rootDir,
    requireFolder,
  }: { readonly rootDir: string; readonly requireFolder?: () => Promise<void> }) {
    this.rootDir = resolve(rootDir);
    this.#requireFolder = requireFolder;
  }

  async writeStagingArtifact({
    packageId,
    artifactRef,
    content,
    mimeType,
  }: ArtifactContent): Promise<StagedArtifact> {
    const absolutePath = this.packagePath("staging", packageId, artifactRef);
    const bytes = Buffer.from(content);
    // Has to come before mkdir, which creates missing parents too and would bring back a vault
    // folder that has gone. Its error is passed on as it is, outside the try.
    await this.#requireFolder?.();
    try {
      await mkdir(dirname(absolutePath), { recursive: true, mode: USER_ONLY });
      await AtomicOperations.atomicWriteBuffer(absolutePath, bytes);
    } catch (cause) {
      throw new Error(`Failed to write context package artifact: ${artifactRef}`, { cause });
    }
    return {
      packageId,
      artifactRef,
      mimeType,
      absolutePath,
      relativePath: this.relativeToRoot(absolutePath),
      byteLength: bytes.byteLength,
      sha256: createHash("sha256").update(bytes).digest("hex"),
    };
  }

  /** To be done in a thread: files may be large. */
  readFinalArtifact(packageId: string, artifactRef: string): string {
    return readFileSync(this.packagePath("final", packageId, artifactRef), "utf8");
  }

  async finalizePackage(packageId: string): Promise<FinalizedPackage> {
    const staging = this.packageRoot("staging", packageId);
    const final = this.packageRoot("final", packageId);
    if (!(await pathExists(staging))) {
      throw new Error(`Context package staging directory not found: ${packageId}`);
    }
    // A finished package is never written over; a second finalize under the same id fails.
    if (await pathExists(final)) {
      throw new Error(`Context package final directory already exists: ${packageId}`);
    }
    await mkdir(dirname(final), { recursive: true, mode: USER_ONLY });
    // Both areas lie under the same root, so this moves the folder without copying its files.
    await rename(staging, final);
    return { packageId, absolutePackagePath: final, relativePackagePath: this.relativeToRoot(final) };
  }

  async cleanupStaging(packageId: string): Promise<void> {
    // With force, a folder that doesn't exist is no error, so cleaning up twice does no harm.
    await rm(this.packageRoot("staging", packageId), { recursive: true, force: true });
  }

  /** For a package that hasn't succeeded: nobody can read it. */
  async discardPackage(packageId: string): Promise<void> {
    await this.cleanupStaging(packageId);
    await rm(this.packageRoot("final", packageId), { recursive: true, force: true });
  }

  packageRoot(area: Area, packageId: string): string {
    if (!PACKAGE_ID.test(packageId)) throw new Error(`Invalid context package id: ${packageId}`);
    return join(this.rootDir, area, packageId);
  }

  packagePath(area: Area, packageId: string, artifactRef: string): string {
    const root = this.packageRoot(area, packageId);
    // Leading slashes are dropped because resolve would otherwise start from the root of the disk:
    // "/a/b.md" becomes "a/b.md" within the package.
    const path = resolve(root, artifactRef.replaceAll("\\", "/").replace(/^\/+/, ""));
    // "../other/x" resolves outside and is refused, as is an empty reference, which gives the
    // folder itself. The separator keeps "p1" from matching "p10".
    if (!path.startsWith(root + sep)) {
      throw new Error(`Invalid context package artifact ref: ${artifactRef}`);
    }
    return path;
  }

  relativeToRoot(path: string): string {
    return relative(this.rootDir, path);
  }
}
