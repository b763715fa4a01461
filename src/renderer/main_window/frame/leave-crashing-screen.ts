import { notify } from "../notifications/notify.ts";
import { forgetAddresses } from "../routing/kept-addresses.ts";

const KEY = "kestrune.page-life";
const SHORT_TIME_MS = 60_000;
const READING_TIME_MS = 15_000;

/** Outlives the page in its window. */
interface PageLife {
  /** A page that is left says so; one that crashes can't. */
  readonly isOpen: boolean;
  readonly crashes: readonly number[];
}

/**
 * After a crash the window is opened again where it was. Twice in short time means that the screen is to blame: then it
 * begins at home, and the way back to its place doesn't lead there again. To be called before anything is shown.
 */
export function leaveCrashingScreen(): void {
  const { isOpen, crashes } = read();
  const now = Date.now();
  const recent = [...crashes, ...(isOpen ? [now] : [])].filter((at) => now - at < SHORT_TIME_MS);
  write({ isOpen: true, crashes: recent });
  window.addEventListener("pagehide", () => write({ isOpen: false, crashes: recent }));
  if (!isOpen || recent.length < 2) return;
  const { hash } = window.location;
  forgetAddresses(({ address }) => address === hash);
  window.history.replaceState(null, "", "#/");
  notify(
    "warning",
    "This window stopped working twice in a row. To be safe, it shows Home now. Nothing in your vault is lost.",
    { duration: READING_TIME_MS },
  );
}

function read(): PageLife {
  const stored = sessionStorage.getItem(KEY);
  return stored ? (JSON.parse(stored) as PageLife) : { isOpen: false, crashes: [] };
}

const write = (life: PageLife): void => sessionStorage.setItem(KEY, JSON.stringify(life));
