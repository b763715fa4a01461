/*
 * Replaces enclosed files that isImageTarget accepts with roamImage nodes. The target as written
 * decides whether it is an image, and uriResolver may then turn it into another address.
 * toImageNode uses both: the address is what gets loaded and described, the target gives the
 * alternative text. Other files stay in the text, where roamEmbedPass looks for them later in
 * ROAM_PASSES.
 */
import type { MarkdownPass } from "../markdown/markdown-pass.ts";
import {
  EMBEDDED_FILE,
  isExternalAddress,
  isImageTarget,
  mimeTypeOfImage,
  nameOfFile,
} from "./embedded-files.ts";
import { enclosureFinder } from "./find-syntax.ts";
import { replaceInTexts } from "./replace-in-texts.ts";
import { type RoamLiteral, roamData } from "./roam-node.ts";

/** Where Roam keeps the files of its users. */
const FIREBASE_HOST = "firebasestorage.googleapis.com";

export interface RoamImagePassOptions {
  /**
   * Gets the trimmed target; without a resolver the target itself is the address.
   */
  readonly uriResolver?: (target: string) => string;
}

export interface RoamImageNode extends RoamLiteral<"roamImage"> {
  uri: string;
}

declare module "mdast" {
  interface PhrasingContentMap {
    roamImage: RoamImageNode;
  }
  interface RootContentMap {
    roamImage: RoamImageNode;
  }
}

export function roamImagePass({ uriResolver = (target) => target }: RoamImagePassOptions = {}): MarkdownPass {
  const findImages = enclosureFinder(EMBEDDED_FILE, (match, inner = "") => {
    const target = inner.trim();
    return isImageTarget(target) ? toImageNode(match, target, uriResolver(target)) : undefined;
  });
  return (tree) => replaceInTexts(tree, findImages);
}

function toImageNode(value: string, target: string, uri: string): RoamImageNode {
  // These facts follow the resolved address, so they can differ from what the written target would
  // give.
  const platform = {
    syntaxType: "image",
    uri,
    isExternal: isExternalAddress(uri),
    isFirebaseUrl: uri.includes(FIREBASE_HOST),
    mimeType: mimeTypeOfImage(uri),
  };
  return {
    type: "roamImage",
    value,
    uri,
    data: roamData(platform, "img", {
      className: ["roam-image"],
      src: uri,
      alt: nameOfFile(target),
      loading: "lazy",
    }),
  };
}
