#pragma once

#include "content/reply/Block.h"

#include <QtCore/QObject>
#include <QtGui/QColor>
#include <QtGui/QFont>
#include <QtQml/QQmlEngine>

#include <array>

namespace korvo::content {

// The faces, sizes and colours of replies, one object for all of them.
class ReplyStyle : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QFont font READ font WRITE setFont NOTIFY changed)
    Q_PROPERTY(QFont codeFont READ codeFont WRITE setCodeFont NOTIFY changed)
    Q_PROPERTY(int step MEMBER step_ WRITE setStep NOTIFY changed) // of the text size, -3 to 5
    Q_PROPERTY(QColor ink MEMBER ink NOTIFY changed)
    Q_PROPERTY(QColor muted MEMBER muted NOTIFY changed)
    Q_PROPERTY(QColor accent MEMBER accent NOTIFY changed)
    Q_PROPERTY(QColor canvas MEMBER canvas NOTIFY changed)
    Q_PROPERTY(QColor surface MEMBER surface NOTIFY changed)
    Q_PROPERTY(QColor border MEMBER border NOTIFY changed)
    Q_PROPERTY(QColor codeGround MEMBER codeGround NOTIFY changed)
    Q_PROPERTY(QColor keyword MEMBER keyword NOTIFY changed)
    Q_PROPERTY(QColor string MEMBER string NOTIFY changed)
    Q_PROPERTY(QColor number MEMBER number NOTIFY changed)
    Q_PROPERTY(QColor selection MEMBER selection NOTIFY changed)
    Q_PROPERTY(QColor added MEMBER added NOTIFY changed)
    Q_PROPERTY(QColor addedGround MEMBER addedGround NOTIFY changed)
    Q_PROPERTY(QColor removed MEMBER removed NOTIFY changed)
    Q_PROPERTY(QColor removedGround MEMBER removedGround NOTIFY changed)
    Q_PROPERTY(QColor hunkGround MEMBER hunkGround NOTIFY changed)

public:
    explicit ReplyStyle(QObject* parent = nullptr);

    QColor ink, muted, accent; // words, what stands beside them, links
    QColor canvas, surface, border; // the ground of all, that of code, lines
    QColor codeGround;         // behind code inside a sentence
    QColor keyword, string, number;
    QColor selection;
    QColor added, addedGround, removed, removedGround, hunkGround; // in a diff

    const QFont& font() const { return faces_[0]; }
    const QFont& codeFont() const { return code_; } // of code in a block of its own
    const QFont& face(std::uint8_t looks) const { return faces_[looks & (strong | emphasis | monospace)]; }
    const QFont& faceOf(const Block& block) const;
    const QFont& tableHead() const { return tableHead_; }
    double line() const { return line_; } // from one line to the next
    double codeLine() const { return codeLine_; }
    double digit() const { return digit_; } // the width of one in code

    int measures() const { return measures_; } // another number: other faces, so all is laid out anew

Q_SIGNALS:
    void changed();

private:
    void setFont(const QFont& font);
    void setCodeFont(const QFont& font);
    void setStep(int step);
    void derive();

    std::array<QFont, 8> faces_; // by `strong`, `emphasis` and `monospace`
    QFont code_, title_, heading_, tableHead_;
    QFont usualFont_, usualCodeFont_; // at step 0
    int step_ = 0;
    double line_ = 0, codeLine_ = 0, digit_ = 0;
    int measures_ = 0;
};

} // namespace korvo::content
