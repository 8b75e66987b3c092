#pragma once

#include "content/views/LocalPicture.h"
#include "content/views/ReplyPieces.h"
#include "content/views/SpokenParts.h"
#include "content/views/TextSelection.h"

#include <QtCore/QPointer>
#include <QtQml/QQmlComponent>
#include <QtQuick/QQuickItem>

#include <unordered_map>

namespace korvo::content {

// The words of a reply, to be read, selected and copied. `ReplyView` is the one to use: it gives them their looks.
//
// Only what lies between `viewTop` and `viewBottom` is laid out and drawn. The rest has a height, which may be an estimate, so
// whoever scrolls holds on to a line: `placeAt` says which one, `topOf` where it stands now.
class ReplyText : public QQuickItem, public SpokenParts {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(korvo::content::Reply reply READ reply WRITE setReply NOTIFY replyChanged)
    Q_PROPERTY(QString markdown READ markdown WRITE setMarkdown NOTIFY replyChanged) // instead of `reply`
    Q_PROPERTY(QString code READ markdown WRITE setCode NOTIFY replyChanged) // instead of `reply`: one block of it
    Q_PROPERTY(QString title MEMBER title_ NOTIFY replyChanged) // of code, in place of its language
    Q_PROPERTY(bool wrapsCode MEMBER wrapsCode_ NOTIFY replyChanged)
    // Where the agent works, if that's on this computer: then the pictures that it names are shown.
    Q_PROPERTY(QString folder MEMBER folder_ NOTIFY replyChanged)
    Q_PROPERTY(bool isGrowing READ isGrowing WRITE setGrowing NOTIFY growingChanged)
    Q_PROPERTY(korvo::content::ReplyStyle* style READ style WRITE setStyle NOTIFY styleChanged)
    Q_PROPERTY(double viewTop READ viewTop WRITE setViewTop NOTIFY viewChanged)
    Q_PROPERTY(double viewBottom READ viewBottom WRITE setViewBottom NOTIFY viewChanged)
    Q_PROPERTY(korvo::content::TextSelection* selection READ selection WRITE setSelection NOTIFY selectionChanged)
    Q_PROPERTY(QString key READ key WRITE setKey NOTIFY keyChanged) // which of the replies that share a selection this one is
    Q_PROPERTY(bool isDragged READ isDragged NOTIFY draggedChanged) // the person selects with the mouse
    Q_PROPERTY(QString hoveredLink READ hoveredLink NOTIFY hoveredLinkChanged)
    Q_PROPERTY(QQmlComponent* codeTools MEMBER codeTools_) // stands in the corner of each code block
    Q_PROPERTY(QQmlComponent* diffView MEMBER diffView_)   // shows code that is a diff

public:
    explicit ReplyText(QQuickItem* parent = nullptr);
    ~ReplyText() override;

    const Reply& reply() const { return reply_; }
    void setReply(const Reply& reply);
    QString markdown() const { return QString::fromStdString(reply_.markdown()); }
    void setMarkdown(const QString& markdown);
    void setCode(const QString& code);
    bool isGrowing() const { return isGrowing_; }
    void setGrowing(bool isGrowing);
    ReplyStyle* style() const { return style_; }
    void setStyle(ReplyStyle* style);
    double viewTop() const { return viewTop_; }
    void setViewTop(double top);
    double viewBottom() const { return viewBottom_; }
    void setViewBottom(double bottom);
    TextSelection* selection() const { return selection_; }
    void setSelection(TextSelection* selection);
    const QString& key() const { return key_; }
    void setKey(const QString& key);
    bool isDragged() const { return isDragging_; }
    const QString& hoveredLink() const { return hoveredLink_; }

    Place placeAt(QPointF point);
    double topOf(const Place& place) { return caretAt(place).top(); }
    QRectF caretAt(const Place& place);
    // Lays out more of what is out of sight, for so many milliseconds. False once there is nothing left.
    Q_INVOKABLE bool measure(double milliseconds);

    int partCount() const override;
    SpokenParts::Part part(int number) const override;
    QString spokenName() const override;

    Q_INVOKABLE void selectAll();
    Q_INVOKABLE void copy() const; // what is selected, else all of it
    Q_INVOKABLE void copyBlock(int block) const;

Q_SIGNALS:
    void replyChanged();
    void growingChanged();
    void styleChanged();
    void viewChanged();
    void selectionChanged();
    void keyChanged();
    void hoveredLinkChanged();
    void linkActivated(const QString& address);
    void menuRequested(double x, double y);
    void selecting(double y); // the selection's end goes there: whoever scrolls follows it
    void draggedChanged();

protected:
    void updatePolish() override;
    QSGNode* updatePaintNode(QSGNode* before, UpdatePaintNodeData*) override;
    void geometryChange(const QRectF& now, const QRectF& before) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseUngrabEvent() override;
    void hoverMoveEvent(QHoverEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void hoverLeaveEvent(QHoverEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;

private:
    static constexpr double aheadOfView = 200; // laid out before it is seen

    struct Link { // a run of a block
        std::size_t block = SIZE_MAX;
        std::size_t run = 0;

        explicit operator bool() const { return block != SIZE_MAX; }
        bool operator==(const Link&) const = default;
    };
    struct Code { // what a code block has beside its text
        std::vector<CodeToken> tokens;
        bool hasTokens = false;
        double width = 0; // of its longest line so far
        double moved = 0; // sideways
        double laidAt = 0; // where it was when it was laid out
        QQuickItem* item = nullptr; // its tools, or its diff
        std::shared_ptr<const Block> shown; // by the item
    };
    enum class Unit : std::uint8_t { Character, Word, Block };

    void takeReply();
    void findPicture(Piece& piece);
    void takePicture(const std::shared_ptr<const Block>& block, const Picture& picture);
    void layOut(Piece& piece);
    void place(std::size_t from);
    void layOutView();
    void layOutAnew(const Block& block);
    void updateItems();
    QQuickItem* itemFor(const Piece& piece, QQmlComponent* component);
    bool isDiffCard(const Block& block) const { return diffView_ && isDiff(block); }
    bool takeHeight(Piece& piece, QQuickItem& diff);
    bool makeRoomForTools(Piece& piece, QQuickItem& tools);
    Piece& pieceAt(double y);
    Piece& pieceOf(const Place& place);
    const LaidText& laidOut(Piece& piece);
    Code& codeOf(const Piece& piece) { return codes_[piece.block.get()]; }
    double movedOf(const Piece& piece) const;
    QPointF toText(const Piece& piece, QPointF point) const;
    Range marked() const;
    Range unitAt(const Place& place) const;
    void selectTo(const Place& place);
    void setDragging(bool isDragging);
    bool moveCaret(QKeyEvent* event);
    Link linkAt(QPointF point);
    Link nextLink(bool isForward) const; // from the focused one
    QString addressOf(const Link& link) const;
    void focusLink(const Link& link);
    std::pair<std::size_t, std::size_t> inSight() const; // the first piece, and the one behind the last

    void paintMarks(Piece& piece, const Range& range);
    void paintCards(QSGNode* into);
    void paintEnds(QSGNode* into);
    double sidewaysRoom(const Piece& piece) const; // how far it can be moved

    Reply reply_;
    bool isGrowing_ = false;
    bool wrapsCode_ = false;
    QString title_;
    QPointer<ReplyStyle> style_;
    int measures_ = 0; // of the style, when all was laid out
    double laidWidth_ = 0;
    double viewTop_ = 0, viewBottom_ = 1e9;
    std::vector<Piece> pieces_;
    std::unordered_map<const Block*, Code> codes_;
    std::unordered_map<const Block*, Picture> pictures_;
    QString folder_;
    std::vector<QQuickItem*> spareTools_;
    std::vector<QSGNode*> dropped_; // nodes of pieces that are gone
    bool isRepainted_ = false;      // colours are others

    QPointer<TextSelection> selection_;
    QString key_;
    Range anchor_;                  // where a selection began: a character, a word or a block
    Place caret_;                   // its other end
    bool hasCaret_ = false;
    bool showsCaret_ = false;       // the person came by keyboard, and walks through the text
    Unit unit_ = Unit::Character;
    bool isDragging_ = false;
    QPointF pressed_, pointer_; // the pointer in the window
    quint64 lastClick_ = 0;
    int clicks_ = 0;
    Link hovered_, focused_;
    QString hoveredLink_;
    bool isFromMarkdown_ = false;

    QQmlComponent* codeTools_ = nullptr;
    QQmlComponent* diffView_ = nullptr;
};

} // namespace korvo::content
