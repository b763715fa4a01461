/** What people read of a file or folder that was moved or deleted, or lies on a drive that isn't connected. */
export const describeMissingPath = (name: string, path: string): string =>
  `“${name}” is not there any more. It was at ${path}.`;

const DESCRIPTION = /^“.+” is not there any more\. It was at .+\.$/s;

export const isAboutMissingPath = (message: string): boolean => DESCRIPTION.test(message);
