/** Whether an address' host is this computer. Its parser has already written every form of it in the shortest one. */
export const isLoopbackHost = (host: string): boolean =>
  host === "localhost" || host === "[::1]" || /^127\.\d+\.\d+\.\d+$/.test(host);
