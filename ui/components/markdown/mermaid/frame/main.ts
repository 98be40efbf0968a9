// The entry of the frame that draws diagrams. It listens before its load event, for which the page waits.
import { handleRequest } from './renderQueue';

window.addEventListener('message', handleRequest);
