// The entry point of the frame that draws diagrams. It starts to listen before its load event, which the page waits
// for.
import { handleRequest } from './renderQueue';

window.addEventListener('message', handleRequest);
