/** What the window asks the operating system to open. */
export const ShellIpcChannel = {
  OPEN_FILE: "shell:open-file",
  OPEN_FOLDER: "shell:open-folder",
  REVEAL: "shell:reveal",
  OPEN_URL: "shell:open-url",
  OPEN_LOG_DIRECTORY: "shell:open-log-directory",
} as const;

export const ShellEventType = {
  SERVICE_INITIALIZED: "shell:service-initialized",
  FILE_OPENED: "shell:file-opened",
  FOLDER_OPENED: "shell:folder-opened",
  OPEN_FAILED: "shell:open-failed",
} as const;

/** How a file was opened that an agent wrote and that could run as a program. */
export const SHOWN_IN_FOLDER = "shown-in-folder";

/** How any other file was opened that is a program. */
export const PROGRAM_SHOWN_IN_FOLDER = "program-shown-in-folder";
