/**
 * The setting with which the import of a folder hears what other imports bring of it, as a list of files and folders by their
 * paths from that folder down, with "/" between the names. Each means just what lies there. Sources whose kind has it among its
 * `keptSettings` hold to it later, too.
 */
export const BROUGHT_BY_OTHERS = "broughtByOthers";
