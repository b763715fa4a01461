import { lstat, readlink, realpath } from "node:fs/promises";
import { dirname, resolve, sep } from "node:path";
import { hasErrorCode } from "../../libs/has-error-code.ts";
import { SecurityError } from "../paths/security-error.ts";

/** Refuses links that lead out of a folder. Whatever is no link passes, and so does what does not exist. */
export const SymlinkValidator = {
  normalizePath: (path: string): string => resolve(path),

  /** Looks at the path's own entry only. */
  async validate(physicalPath: string, allowedRoot: string): Promise<void> {
    try {
      if (!(await lstat(physicalPath)).isSymbolicLink()) return;
      const target = await realpath(physicalPath);
      const root = await realpath(allowedRoot).catch(() => resolve(allowedRoot));
      if (target === root || target.startsWith(withSeparator(root))) return;
      const linkTarget = await readlink(physicalPath);
      throw refusal(`Symbolic link points outside allowed scope: ${linkTarget}`, physicalPath);
    } catch (error) {
      if (hasErrorCode(error, "ENOENT")) return;
      if (hasErrorCode(error, "ELOOP"))
        throw refusal("Circular or excessive symlink chain detected", physicalPath);
      throw error;
    }
  },

  /** Looks at every folder from the root down to the path, and at the path itself. */
  async validatePathComponents(physicalPath: string, allowedRoot: string): Promise<void> {
    const root = resolve(allowedRoot);
    for (const component of componentsBelow(root, resolve(physicalPath))) {
      await SymlinkValidator.validate(component, root);
    }
  },
};

function componentsBelow(root: string, path: string): string[] {
  const components: string[] = [];
  let current = path;
  while (current !== root && current !== dirname(current)) {
    components.unshift(current);
    current = dirname(current);
    if (!current.startsWith(root)) return components;
  }
  return current === root ? [root, ...components] : components;
}

function withSeparator(folder: string): string {
  return folder.endsWith(sep) ? folder : folder + sep;
}

function refusal(reason: string, path: string): SecurityError {
  return new SecurityError(`SECURITY VIOLATION: ${reason}`, path, "symlink-validation");
}
