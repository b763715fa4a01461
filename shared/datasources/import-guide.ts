/** What people need to know before they import something of a kind. */
export interface ImportGuide {
  /** What an import of it brings. */
  readonly brings: string;
  /** How the export comes out of its service, and into the window. */
  readonly steps: readonly string[];
  /** What people have to know before an import, and after it. */
  readonly caveat?: string;
  /** The file by which an export is known. Without one, any file of a supported type will do. */
  readonly mainFile?: {
    readonly name: string;
    readonly pattern: RegExp;
    /** "Conversations". */
    readonly holds: string;
    /** It is a folder that holds files of such names, somewhere in it. */
    readonly folderOf?: RegExp;
    /** Each such file is an export of its own: of several in a folder, one is imported. */
    readonly isWhole?: boolean;
    /** It is no export, but lies where its program keeps it and goes on changing. */
    readonly isInUse?: boolean;
    /** What lies beside it, when the exports of other services have a main file of the same name. */
    readonly neighbours?: RegExp;
  };
}
