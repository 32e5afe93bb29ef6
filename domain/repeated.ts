/** Names a request that reaches people or costs money. Made again under the same name, it does nothing twice. */
export const REQUEST_ID_HEADER = "request-id";
