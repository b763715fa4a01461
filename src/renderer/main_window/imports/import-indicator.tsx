/** The running imports in the status bar. */
export const ImportIndicator = () => null;
