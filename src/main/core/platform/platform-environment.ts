import type { ShellApplication, ShellPathName } from "../../../shell/api/application.ts";

/** Who the application is and where the desktop keeps its folders, asked anew each time. */
export interface PlatformEnvironment {
  readonly isPackaged: boolean;
  readonly appName: string;
  getPath(name: ShellPathName): string;
  getAppPath(): string;
}

export function createAppEnvironment(
  app: Pick<ShellApplication, "isPackaged" | "name" | "getPath" | "getAppPath">,
): PlatformEnvironment {
  return {
    isPackaged: app.isPackaged,
    appName: app.name,
    getPath: (name) => app.getPath(name),
    getAppPath: () => app.getAppPath(),
  };
}
