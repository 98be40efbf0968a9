// A conversation in the format of the application's first version. The first start migrates it.

const DAY_MS = 86_400_000;

export const daysAgo = (days: number) => new Date(Date.now() - days * DAY_MS).toISOString();

/** The content of each file, by its name in the data folder. `picture` is the content of a PNG file. */
export function oldChats(picture: Buffer): Record<string, unknown> {
  const attachment = { path: 'dusk.png', mimeType: 'image/png', data: picture.toString('base64') };
  return {
    'conversations/demo-dusk.json': {
      conversationId: 'demo-dusk',
      title: 'Colours of the harbour at dusk',
      mode: 'chat',
      createdAt: daysAgo(400),
      updatedAt: daysAgo(399),
      messages: [
        { role: 'user', content: 'Which colours would you paint this evening with?', attachments: [attachment] },
        {
          role: 'assistant',
          content: 'Begin with the **darkest blue**, and leave the light of the water to the paper.',
        },
      ],
    },
  };
}
