/** The run mode is production unless the environment says otherwise. */
export function isDevelopmentMode(): boolean {
  return process.env.NODE_ENV?.toLowerCase() === "development";
}
