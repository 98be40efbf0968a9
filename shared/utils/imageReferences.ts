// How a prompt's text refers to the images that go with it, and how a prompt is recognised when the agent repeats it.

/** A prompt's text as the agent gets it and echoes it: its image references are plain words and stay as they are. */
export const imageReferenceWireText = (text: string): string => text;

/** Whether two texts are the same steer, one as typed and one as echoed. */
export const sameSteerText = (a: string, b: string): boolean => imageReferenceWireText(a) === imageReferenceWireText(b);
