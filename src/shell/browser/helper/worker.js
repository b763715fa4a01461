// The application evaluates its calls here, where the browser's own interfaces are within reach.
