/** The id of a request. Made again under the same one, as when its answer was lost, it does nothing twice. */
export const REQUEST_ID_HEADER = "request-id";
