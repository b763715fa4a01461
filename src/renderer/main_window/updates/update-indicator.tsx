/** The state of the application's update in the status bar. */
export const UpdateIndicator = () => null;
