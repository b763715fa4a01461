import { lazyPart } from "../primitives/lazy-part.ts";

/** The first start, which most starts don't need. */
export const Welcome = lazyPart(async () => ({ default: (await import("./welcome.tsx")).Welcome }));
