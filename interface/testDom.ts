// The tests' document names its nodes only in derived classes; the filter for foreign markup asks the base class.
if (globalThis.Element) {
  const { get } = Object.getOwnPropertyDescriptor(Element.prototype, 'nodeName')!
  Object.defineProperty(Node.prototype, 'nodeName', {
    configurable: true,
    get(this: Node) {
      return this instanceof Element ? get!.call(this) : this.nodeType === Node.TEXT_NODE ? '#text' : '#comment'
    },
  })
}
