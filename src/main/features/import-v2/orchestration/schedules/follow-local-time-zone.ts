const CHECK_INTERVAL_MS = 5 * 60_000;

/**
 * Has times that are meant in the machine's own zone follow it when the person travels: a process goes on with the zone
 * that it has started in. Gives what ends it.
 */
export function followLocalTimeZone(): () => void {
  const timer = setInterval(() => {
    // To take away even a variable that isn't there makes the runtime ask the system again.
    if (process.env.TZ === undefined) delete process.env.TZ;
  }, CHECK_INTERVAL_MS);
  return () => clearInterval(timer);
}
