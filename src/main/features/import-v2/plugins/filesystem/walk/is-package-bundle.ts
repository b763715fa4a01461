const BUNDLE =
  /.\.(?:app|appex|bundle|framework|kext|plugin|prefpane|qlgenerator|saver|pkg|mpkg|rtfd|pages|numbers|key|photoslibrary|photolibrary|aplibrary|migratedphotolibrary|musiclibrary|tvlibrary|imovielibrary|fcpbundle|logicx|band|sparsebundle|xcodeproj|xcworkspace|playground|scriv|dtbase2)$/i;

/** Whether macOS shows a folder of this name as one file. */
export const isPackageBundleName = (name: string): boolean => BUNDLE.test(name);
